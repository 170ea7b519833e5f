#include "wud_platform/bl/interfaces/property_bag.h"

#include <map>

namespace bl {
namespace {

class PropertyBag final : public qon::Object<IPropertyBag> {
 public:
  using Values = std::map<std::uint32_t, qon::variant_t>;

  const Values& GetValues() const { return m_values; }

  qon::result_t Get(std::uint32_t id, qon::variant_t& value) override {
    const auto found = m_values.find(id);
    if (found == m_values.end()) return qon::eNotFound;
    value = found->second;
    return qon::sOk;
  }
  qon::result_t Put(std::uint32_t id, const qon::variant_t& value) override {
    m_values[id] = value;
    return qon::sOk;
  }
  qon::result_t GetEnumerator(IPropertyBagEnumerator** enumerator) override;
  qon::result_t GetCount(std::uint32_t& count) override {
    count = static_cast<std::uint32_t>(m_values.size());
    return qon::sOk;
  }

 private:
  Values m_values;
};

class PropertyBagEnumerator final : public qon::Object<IPropertyBagEnumerator> {
 public:
  explicit PropertyBagEnumerator(PropertyBag* bag) : m_bag(bag) { Reset(); }

  qon::result_t Reset() override {
    m_next = m_bag->GetValues().begin();
    return qon::sOk;
  }
  qon::result_t Next(std::uint32_t* id, qon::variant_t* value) override {
    if (IsAtEnd()) return qon::eUnspecified;
    if (id) *id = m_next->first;
    if (value) *value = m_next->second;
    ++m_next;
    return qon::sOk;
  }
  qon::result_t Skip(std::uint32_t count) override {
    for (; count > 0; --count, ++m_next) {
      if (IsAtEnd()) return qon::sFalse;
    }
    return qon::sOk;
  }

 private:
  bool IsAtEnd() const { return m_next == m_bag->GetValues().end(); }

  const qon::objptr_t<PropertyBag> m_bag;
  PropertyBag::Values::const_iterator m_next;
};

qon::result_t PropertyBag::GetEnumerator(IPropertyBagEnumerator** enumerator) {
  *enumerator = qon::MakeObject<PropertyBagEnumerator>(this).Detach();
  return qon::sOk;
}

}  // namespace

qon::objptr_t<IPropertyBag> CreatePropertyBag() { return qon::MakeObject<PropertyBag>(); }

}  // namespace bl
