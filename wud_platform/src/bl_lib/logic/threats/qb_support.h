// Keeps the store of quarantined objects and backup copies in step with the product: with its list
// of threats after an installation, with its settings, and clean.
#pragma once

#include "common/age_clock.h"
#include "platform/product/threats.h"
#include "wud_platform/bl/interfaces/persistent_storage.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {

class QbSupport final : public Logic<> {
 public:
  QbSupport(LogicEnvironment& environment, const qon::objptr_t<IPersistentStorage>& storage);

 private:
  void OnStartupDone(bool isFirstStart);
  void OnPostInstall(PostInstallReason reason);
  void OnDelayedStartup();
  void OnScheduleFired(std::uint32_t id);
  void OnSettingsChanged(qon::RecordRef old, qon::RecordRef now);
  void OnStop() { KeepTime(); }

  result_t CleanUp();
  bool IsClockAhead();
  void KeepTime();
  result_t CleanUpQuarantine();
  result_t SynchronizeThreatsWithQB();
  result_t UpdateStorageSettings();
  result_t GetThreatsOperations(std::uint32_t line,
                                qon::objptr_t<product::IThreatsOperations>& operations);
  result_t Checked(std::uint32_t line, const char* expression, result_t result) const;

  const qon::objptr_t<IPersistentStorage> m_storage;
  const StoredValue<bool> m_isSynchronizationDue;
  const StoredValue<std::uint64_t> m_time;

  AgeClock m_ages;
  RetriedStep m_synchronize = MakeRetriedStep([this] { return SynchronizeThreatsWithQB(); });
  RetriedStep m_updateSettings = MakeRetriedStep([this] { return UpdateStorageSettings(); });
  RetriedStep m_cleanUp = MakeRetriedStep([this] { return CleanUp(); });
};

}  // namespace bl
