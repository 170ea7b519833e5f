/*
 * Answers life-cycle questions through the core's state provider and questions about variables
 * through the host's environment service. The provider is fetched anew for each question, so one
 * object can answer now and fail after the core has closed. Numbers are read by way of strings,
 * and strings by way of text expansion, so one rule decides when a default applies.
 */
#include "wud_platform/bl/logic_accessories.h"

#include "wud_platform/bl/bl_core.h"
#include "wud_platform/bl/retried_step.h"
#include "wud_platform/bl/text_scanner.h"

namespace bl {

qon::objptr_t<IBlService> LogicAccessories::GetStateProvider() const {
  const auto core = m_environment.Core();
  return core ? core->GetStateProvider() : nullptr;
}

// The callers pass fixed numbers, which tell their failed checks apart.
qon::objptr_t<IBlService> LogicAccessories::RequireStateProvider(std::uint32_t line) const {
  auto provider = GetStateProvider();
  qon::Check(bool(provider), "logic_accessories", line);
  return provider;
}

bool LogicAccessories::IsStopping() const { return RequireStateProvider(15)->IsStopping(); }
bool LogicAccessories::IsInitMode() const { return RequireStateProvider(22)->IsInstallMode(); }
bool LogicAccessories::IsVarnAvailable() const {
  return RequireStateProvider(29)->IsSelfDefenceAvailable();
}

StartKind LogicAccessories::GetStartKind() const {
  const auto provider = GetStateProvider();
  return provider ? provider->GetStartKind() : StartKind::kOrdinary;
}

std::u16string LogicAccessories::ExpandEnvironmentString(const std::u16string& text,
                                                         const std::u16string& defaultValue) const {
  return ExpandEnvironmentVars(*m_environment.GetEnvironment(), text, defaultValue);
}

std::u16string LogicAccessories::GetEnvironmentString(const std::u16string& name,
                                                      const std::u16string& defaultValue) const {
  return ExpandEnvironmentString(u"%" + name + u"%", defaultValue);
}

std::uint32_t LogicAccessories::GetEnvironmentNumber(const std::u16string& name,
                                                     std::uint32_t defaultValue) const {
  // No default is passed on, so an unknown variable arrives here as an empty string.
  const std::u16string value = GetEnvironmentString(name);
  return value.empty() ? defaultValue : ParseUnsigned(value);
}

std::u16string ExpandEnvironmentVars(qon::IEnvironment& environment, const std::u16string& text,
                                     const std::u16string& defaultValue) {
  std::u16string value;
  const bool expanded =
      qon::QON_SUCCEEDED(TryThreeTimes([&] { return environment.Expand(text, value); }));
  // Just the first character is examined: "%Unknown%\x.db" yields the default, while "a%Unknown%"
  // comes back with its variable unexpanded.
  return expanded && !value.empty() && value.front() != u'%' ? value : defaultValue;
}

}  // namespace bl
