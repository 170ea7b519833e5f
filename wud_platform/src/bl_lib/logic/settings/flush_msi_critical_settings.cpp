#include "flush_msi_critical_settings.h"

#include "platform/tessel/records/product_settings.h"
#include "wud_platform/bl/logic_constructor.h"

namespace bl {
namespace {

constexpr const char* kSection = "FlushedMsiCriticalSettings";

qon::objptr_t<IPersistentValue> OpenFlag(const qon::objptr_t<IPersistentStorage>& storage,
                                         const char* name) {
  return OpenPersistentValue<bool>(storage, kSection, name, false);
}

}  // namespace

const LogicConstructor kConstructor =
    Constructs<FlushMsiCriticalSettings, IPersistentStorage>(0xF176C643);

FlushMsiCriticalSettings::FlushMsiCriticalSettings(LogicEnvironment& environment,
                                                   const qon::objptr_t<IPersistentStorage>& storage)
    : Logic(environment, "FlushMsiCriticalSettings"),
      m_password(OpenPersistentValue<std::u16string>(storage, kSection, "OPEP", u"", kSecret)),
      m_isProtected(OpenFlag(storage, "EnablePswrdProtect")),
      m_askOnUninstall(OpenFlag(storage, "AskOnUninstall")),
      m_askOnExit(OpenFlag(storage, "AskWhenExitApp")),
      m_askOnSave(OpenFlag(storage, "AskWhenSaveSetting")) {
  Connect(Signals().OnSettingsChanged, &FlushMsiCriticalSettings::OnSettingsChanged);
}

void FlushMsiCriticalSettings::OnSettingsChanged(qon::RecordRef, qon::RecordRef newSettings) {
  const auto* const settings = newSettings.As<tessel::cBLBaseSettings>();
  if (!settings) return;
  SetPersistentValue(m_isProtected, settings->EnablePswrdProtect != 0);
  SetPersistentValue(m_askOnUninstall, settings->AskOnUninstall != 0);
  SetPersistentValue(m_askOnExit, settings->AskWhenExitApp != 0);
  SetPersistentValue(m_askOnSave, settings->AskWhenSaveSetting != 0);
  SetPersistentValue(m_password, settings->m_PrtctPassword);
}

}  // namespace bl
