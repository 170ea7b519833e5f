// The enumerations of the reports database. Each is a C++ type and, in the database, a table of its
// names and values, which readers join to show names. Both come from one declaration:
//
//   REPORT_ENUM(FirewallResult, Allow = 16, Block = 32)
//
// Names, values and their order are part of the file's format. Every value is written out.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace bl::reporting {

struct EnumValue {
  std::string name;
  std::int32_t value;
};

class EnumModel {
 public:
  explicit EnumModel(std::string name) : m_name(std::move(name)) {}
  // `values` is the list as it stands in the declaration.
  EnumModel(std::string name, std::string_view values);

  EnumModel& AddValue(std::string name, std::int32_t value);

  const std::string& Name() const { return m_name; }
  const std::vector<EnumValue>& Values() const { return m_values; }
  bool Has(std::int32_t value) const;
  // The value as the database holds it. Throws std::logic_error for one that isn't declared:
  // "Unknown Enum value 3 for enum FirewallResult", where `what` takes the place of "Enum".
  std::int64_t Check(std::int32_t value, const char* what = "Enum") const;

 private:
  std::string m_name;
  std::vector<EnumValue> m_values;
};

#define REPORT_ENUM(Name, ...) REPORT_ENUM_OF(Name, std::int32_t, __VA_ARGS__)
#define REPORT_ENUM_OF(Name, Number, ...)              \
  enum class Name : Number { __VA_ARGS__ };            \
  inline const EnumModel& ModelOf(Name) {              \
    static const EnumModel model(#Name, #__VA_ARGS__); \
    return model;                                      \
  }

REPORT_ENUM(EventSeverityEnum, Hi = 0, Medium = 1, Normal = 2)

}  // namespace bl::reporting
