#include "flush_msi_critical_settings.h"

#include "wud_platform/bl/logic_constructor.h"

namespace bl {
namespace {

constexpr const char* kSection = "FlushedMsiCriticalSettings";

}  // namespace

const LogicConstructor kConstructor =
    Constructs<FlushMsiCriticalSettings, IPersistentStorage>(0xF176C643);

FlushMsiCriticalSettings::FlushMsiCriticalSettings(LogicEnvironment& environment,
                                                   const qon::objptr_t<IPersistentStorage>& storage)
    : Logic(environment, "FlushMsiCriticalSettings"),
      m_password(storage, kSection, "OPEP", u"", kSecret),
      m_isProtected(storage, kSection, "EnablePswrdProtect"),
      m_askOnUninstall(storage, kSection, "AskOnUninstall"),
      m_askOnExit(storage, kSection, "AskWhenExitApp"),
      m_askOnSave(storage, kSection, "AskWhenSaveSetting") {
  Connect(Signals().OnSettingsApplied, &FlushMsiCriticalSettings::OnSettingsApplied);
  Connect(Signals().OnSettingsChanged, &FlushMsiCriticalSettings::OnSettingsChanged);
  Connect(Signals().OnStartup, &FlushMsiCriticalSettings::OnStartup);
}

// Not copied yet: during an installation the installer may still need the former password.
void FlushMsiCriticalSettings::OnSettingsApplied(qon::RecordRef settings) {
  PersistentLockGuard lock(m_password);
  if (const auto* const applied = settings.As<tessel::cBLBaseSettings>()) m_settings = *applied;
}

void FlushMsiCriticalSettings::OnSettingsChanged(qon::RecordRef, qon::RecordRef newSettings) {
  OnSettingsApplied(newSettings);
  if (!IsInitMode()) Copy();
}

// What the disk had no room for in a former run, and what the first steps have changed.
void FlushMsiCriticalSettings::OnStartup(bool) { Copy(); }

void FlushMsiCriticalSettings::Copy() {
  PersistentLockGuard lock(m_password);
  if (!m_settings) return;
  m_isProtected.Set(m_settings->EnablePswrdProtect != 0);
  m_askOnUninstall.Set(m_settings->AskOnUninstall != 0);
  m_askOnExit.Set(m_settings->AskWhenExitApp != 0);
  m_askOnSave.Set(m_settings->AskWhenSaveSetting != 0);
  m_password.Set(m_settings->m_PrtctPassword);
}

}  // namespace bl
