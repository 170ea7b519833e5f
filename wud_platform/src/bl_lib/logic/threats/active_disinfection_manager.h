// Sees an advanced disinfection through: while it runs the product starts nothing that could get in
// its way, and asks nobody whether to begin another. It ends with a restart of the machine; what is
// to be done after that is remembered until it is done.
#pragma once

#include <atomic>

#include "platform/tessel/records/profile.h"
#include "wud_platform/bl/interfaces/active_disinfection.h"
#include "wud_platform/bl/interfaces/alert_decider.h"
#include "wud_platform/bl/interfaces/full_scan_events.h"
#include "wud_platform/bl/interfaces/persistent_storage.h"
#include "wud_platform/bl/interfaces/resource_saving_task_manager.h"
#include "wud_platform/bl/logic_base.h"
#include "wud_platform/bl/persistent_qon_struct.h"

namespace bl {

class ActiveDisinfectionManager final
    : public Logic<IActiveDisinfectionManager,
                   EventsSubscriptionImpl<IActiveDisinfectionEventsSubscription>,
                   IActiveDisinfectionAlertDecider> {
 public:
  ActiveDisinfectionManager(LogicEnvironment& environment,
                            const qon::objptr_t<IFullScanEventSource>& fullScans,
                            qon::objptr_t<IResourceSavingTaskManager> taskModes,
                            const qon::objptr_t<IPersistentStorage>& storage);

  result_t CanStartAdvancedDisinfection() override;
  result_t ResetOhvCleanupNeed() override;
  result_t StartFullScanIfNeeded() override;
  bool IsDisinfectionDone() override { return m_isDone.Get(); }

  result_t DecideTaskAlert(AlertDecision& decision, const tessel::cProfileBase& task,
                           const qon::anyptr_t& alert) override;
  result_t DecideAlert(AlertDecision& decision, std::uint32_t actionId,
                       qon::RecordRef alert) override;
  void SetSuppressedTaskTypes(const std::vector<SuppressedTaskType>& types) override;
  bool IsFullScanAfterADNeeded() override;

 private:
  void OnTaskStateChanged(const tessel::cProfileBase& task);
  void OnFullScanStateChanged(const tessel::cProfileBase& task);
  void OnStartup(bool isFirstSinceReboot);
  bool OnDefaultActionChange(std::uint32_t actionId, qon::RecordRef question);
  void OnAlertCustomization(qon::RecordRef question, std::uint32_t actionId,
                            std::uint64_t* userInterface, bool* waitForUserInterface);
  void OnStatisticsCollection(qon::RecordRef statistics);

  void OnAdvancedDisinfectionStarted();
  void OnAdvancedDisinfectionFailed();
  bool IsBegun() { return m_isRunning || IsDisinfectionDone(); }
  result_t BorrowFullScanSettings(result_t (ActiveDisinfectionManager::*action)());
  result_t StartFullScanAfterAD();
  result_t RecoverFullScanSettings();
  result_t RestoreFullScanSettings(const tessel::cCfg& users);
  bool HasUserChangedFullScan() const;

  const qon::objptr_t<IResourceSavingTaskManager> m_taskModes;
  const StoredValue<bool> m_isRebootAwaited;
  const StoredValue<bool> m_isDone;
  const StoredValue<bool> m_isFullScanNeeded;
  const StoredValue<bool> m_isCleanupNeeded;
  // The user's own settings, for as long as the full scan has others, and the others when the
  // user's could not be brought back.
  const PersistentXml m_userSettings;
  const PersistentXml m_leftSettings;
  std::atomic<bool> m_areSettingsBorrowed{false};
  std::atomic<bool> m_isRunning{false};
  RetriedStep m_recoverSettings = MakeRetriedStep([this] {
    return BorrowFullScanSettings(&ActiveDisinfectionManager::RecoverFullScanSettings);
  });
};

}  // namespace bl
