/*
 * Fills an enumeration's rows from the text of its declaration, in that order and with repeats
 * kept, and tells whether a number is among them.
 */
#include "reporting/model/enum_model.h"

#include <algorithm>
#include <stdexcept>

#include "qon/enum_names.h"

namespace bl::reporting {

EnumModel::EnumModel(std::string name, std::string_view values) : m_name(std::move(name)) {
  for (qon::EnumItem item; qon::NextEnumItem(values, item);) {
    AddValue(std::string(item.name), static_cast<std::int32_t>(item.value));
  }
}

EnumModel& EnumModel::AddValue(std::string name, std::int32_t value) {
  m_values.push_back({std::move(name), value});
  return *this;
}

bool EnumModel::Has(std::int32_t value) const {
  return std::ranges::find(m_values, value, &EnumValue::value) != m_values.end();
}

std::int64_t EnumModel::Check(std::int32_t value, const char* what) const {
  if (Has(value)) return value;
  // A negative number shows as its unsigned 32-bit pattern, so -5 is reported as 4294967291.
  throw std::logic_error("Unknown " + std::string(what) + " value " +
                         std::to_string(static_cast<std::uint32_t>(value)) + " for enum " + m_name);
}

}  // namespace bl::reporting
