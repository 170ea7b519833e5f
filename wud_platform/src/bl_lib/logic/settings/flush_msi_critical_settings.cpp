#include "flush_msi_critical_settings.h"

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
  Connect(Signals().OnSettingsApplied, &FlushMsiCriticalSettings::OnSettingsApplied);
  Connect(Signals().OnSettingsChanged, &FlushMsiCriticalSettings::OnSettingsChanged);
  Connect(Signals().OnStartup, &FlushMsiCriticalSettings::OnStartup);
}

// Not copied yet: during an installation the installer may still need the former password.
void FlushMsiCriticalSettings::OnSettingsApplied(qon::RecordRef settings) {
  PersistentLockGuard lock(*m_password);
  if (const auto* const applied = settings.As<tessel::cBLBaseSettings>()) m_settings = *applied;
}

void FlushMsiCriticalSettings::OnSettingsChanged(qon::RecordRef, qon::RecordRef newSettings) {
  OnSettingsApplied(newSettings);
  if (!IsInitMode()) Copy();
}

// What the disk had no room for in a former run, and what the first steps have changed.
void FlushMsiCriticalSettings::OnStartup(bool) { Copy(); }

void FlushMsiCriticalSettings::Copy() {
  PersistentLockGuard lock(*m_password);
  if (!m_settings) return;
  SetPersistentValue(m_isProtected, m_settings->EnablePswrdProtect != 0);
  SetPersistentValue(m_askOnUninstall, m_settings->AskOnUninstall != 0);
  SetPersistentValue(m_askOnExit, m_settings->AskWhenExitApp != 0);
  SetPersistentValue(m_askOnSave, m_settings->AskWhenSaveSetting != 0);
  SetPersistentValue(m_password, m_settings->m_PrtctPassword);
}

}  // namespace bl
