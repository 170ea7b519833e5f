#include "settings_changes.h"

#include <cstring>

#include "platform/tessel/structure.h"

namespace bl {
namespace {

using qon::result_t;
using qon::ValueKind;

// Empty for values that are not told.
qon::variant_t ValueOf(const qon::ValueType& type, const void* value) {
  switch (type.kind) {
    case ValueKind::kBool:
      return *static_cast<const bool*>(value);
    case ValueKind::kUnsigned:
      if (type.size == 1) return *static_cast<const std::uint8_t*>(value);
      if (type.size == 2) return *static_cast<const std::uint16_t*>(value);
      if (type.size == 4) return *static_cast<const std::uint32_t*>(value);
      return {};
    case ValueKind::kSigned:
      return type.size == 4 ? qon::variant_t(*static_cast<const std::int32_t*>(value))
                            : qon::variant_t();
    case ValueKind::kText: {
      const auto bytes = type.bytes(value);
      return std::u16string(bytes.begin(), bytes.end());
    }
    case ValueKind::kWideText: {
      const auto bytes = type.bytes(value);
      std::u16string text(bytes.size() / sizeof(char16_t), u'\0');
      if (!text.empty()) std::memcpy(text.data(), bytes.data(), bytes.size());
      return text;
    }
    default:
      return {};
  }
}

class Comparison {
 public:
  explicit Comparison(std::vector<SettingsChange>& changes) : m_changes(changes) {}

  result_t CompareFields(const std::string& path, const qon::TypeRecord& type, const void* a,
                         const void* b) {
    result_t result = qon::sOk;
    for (const qon::Field& field : type.fields) {
      const result_t compared =
          Compare(path + '.' + field.name, *field.type, field.locate(a), field.locate(b));
      if (!qon::QON_SUCCEEDED(compared)) result = compared;
    }
    return result;
  }

 private:
  result_t Compare(const std::string& path, const qon::ValueType& type, const void* a,
                   const void* b) {
    if (type.kind == ValueKind::kRecord) return CompareFields(path, type.record(), a, b);
    if (type.kind == ValueKind::kAny) {
      return CompareAny(path, *static_cast<const qon::anyptr_t*>(a),
                        *static_cast<const qon::anyptr_t*>(b));
    }
    if (type.kind == ValueKind::kOptional && type.count(a) == 1 && type.count(b) == 1) {
      return Compare(path, *type.element, type.at(a, 0), type.at(b, 0));
    }
    if (!tessel::IsEqual(type, a, b)) {
      m_changes.push_back({path, ValueOf(type, a), ValueOf(type, b)});
    }
    return qon::sOk;
  }

  result_t CompareAny(const std::string& path, qon::RecordRef a, qon::RecordRef b) {
    if (!a && !b) return qon::sOk;
    if (a && b && b.IsBasedOn(a.Type()->serid)) {
      return CompareFields(path, *a.Type(), a.Value(), b.Value());
    }
    m_changes.push_back({path, {}, {}});
    return a && b ? qon::eNotMatched : qon::sOk;
  }

  std::vector<SettingsChange>& m_changes;
};

}  // namespace

result_t CompareSettings(std::string_view prefix, qon::RecordRef oldSettings,
                         qon::RecordRef newSettings, std::vector<SettingsChange>& changes) {
  changes.clear();
  if (!oldSettings) return qon::eInvalidSignature;
  const qon::TypeRecord& type = *oldSettings.Type();
  if (!newSettings.IsBasedOn(type.serid)) return qon::eNotMatched;
  return Comparison(changes).CompareFields(std::string(prefix), type, oldSettings.Value(),
                                           newSettings.Value());
}

}  // namespace bl
