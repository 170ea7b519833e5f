#include "reporting/model/enum_model.h"

#include <algorithm>
#include <stdexcept>

namespace bl::reporting {

EnumModel::EnumModel(std::string name, std::string_view values) : m_name(std::move(name)) {
  while (!values.empty()) {
    const std::string_view item = values.substr(0, values.find(','));
    const std::size_t equals = item.find(" = ");
    // Values above the signed range are written as they are documented, in hexadecimal.
    const long long value = std::stoll(std::string(item.substr(equals + 3)), nullptr, 0);
    AddValue(std::string(item.substr(0, equals)), static_cast<std::int32_t>(value));
    values.remove_prefix(std::min(values.size(), item.size() + 2));
  }
}

EnumModel& EnumModel::AddValue(std::string name, std::int32_t value) {
  m_values.push_back({std::move(name), value});
  return *this;
}

std::int64_t EnumModel::Check(std::int32_t value, const char* what) const {
  for (const EnumValue& declared : m_values) {
    if (declared.value == value) return value;
  }
  throw std::logic_error("Unknown " + std::string(what) + " value " +
                         std::to_string(static_cast<std::uint32_t>(value)) + " for enum " + m_name);
}

}  // namespace bl::reporting
