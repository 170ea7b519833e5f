#include "upgrade/settings_operations.h"

namespace bl::upgrade {

result_t SettingsOperations::SelectPathOnBoth(std::u16string_view path) const {
  const result_t result = m_source.SelectPath(path);
  return result < 0 || IsInPlace() ? result : m_destination.SelectPath(path);
}

result_t SettingsOperations::ApplyRules(const std::vector<CopyRule>& rules) const {
  return m_source.ApplyRules(rules);
}

result_t SettingsOperations::MoveProfiles() const {
  return IsInPlace() ? kNothingToDo : m_source.MoveProfiles(m_destination);
}

result_t SettingsOperations::ReplaceTarget() const {
  return IsInPlace() ? kNothingToDo : m_destination.ReplaceFrom(m_source);
}

result_t SettingsOperations::GetString(IUpgradeContext& settings, std::u16string_view name,
                                       std::u16string& text) {
  SettingsValue value;
  const result_t result = settings.GetValue(name, value);
  return result < 0 ? result : value.GetText(text);
}

result_t SettingsOperations::GetDword(IUpgradeContext& settings, std::u16string_view name,
                                      std::uint32_t& number) {
  SettingsValue value;
  const result_t result = settings.GetValue(name, value);
  return result < 0 ? result : value.GetNumber(number);
}

result_t SettingsOperations::SetString(std::u16string_view name, std::u16string_view text) const {
  return m_destination.SetValue(name, SettingsValue::Text(text));
}

result_t SettingsOperations::SetDword(std::u16string_view name, std::uint32_t number) const {
  return m_destination.SetValue(name, SettingsValue::Number(number));
}

void UpgraderVerToVerBase::Init(std::shared_ptr<IUpgradeContext> source,
                                std::shared_ptr<IUpgradeContext> destination) {
  m_source = std::move(source);
  m_destination = std::move(destination);
  m_operations = std::make_unique<SettingsOperations>(*m_source, *m_destination);
}

}  // namespace bl::upgrade
