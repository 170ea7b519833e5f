#include "placeholder.h"

#include <algorithm>

namespace bl {
namespace {

// Interfaces that the core asks for by itself; those that components need are known from their
// constructors.
const std::vector<InterfaceDefault> kAskedByTheCore = {};

const InterfaceDefault* FindDefault(qon::InterfaceId id) {
  const auto find = [id](const auto& defaults) -> const InterfaceDefault* {
    const auto found = std::find_if(std::begin(defaults), std::end(defaults),
                                    [id](const auto& d) { return d.id == id; });
    return found == std::end(defaults) ? nullptr : &*found;
  };
  if (const auto* found = find(kAskedByTheCore)) return found;
  for (const Constructor& constructor : Constructors()) {
    if (const auto* found = find(constructor.needed)) return found;
  }
  return nullptr;
}

class Placeholder final : public Logic<> {
 public:
  Placeholder(LogicEnvironment& environment, const LogicRow& row)
      : Logic(environment, row.name), m_row(row) {}

  qon::result_t QueryInterface(qon::InterfaceId id, void** out) override {
    const auto& ids = m_row.interfaces;
    const bool answers = std::find(ids.begin(), ids.end(), id) != ids.end();
    // An interface that no code of ours has declared cannot be called by anybody.
    const InterfaceDefault* found = answers ? FindDefault(id) : nullptr;
    if (!found) return LogicBase::QueryInterface(id, out);
    *out = found->make();
    return qon::sOk;
  }

 private:
  const LogicRow& m_row;
};

}  // namespace

LogicFactory::Instance MakePlaceholder(LogicEnvironment& environment, const LogicRow& row) {
  const auto placeholder = MakeLogic<Placeholder>(environment, row);
  return LogicFactory::Instance(
      static_cast<qon::IObject*>(static_cast<logic_impl::LogicBase*>(placeholder.Get())));
}

}  // namespace bl
