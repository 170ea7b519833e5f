// Decides when the databases are updated without being asked: some time after the last update, less
// after a failure or on an idle machine, and not right after the start of the system. The task
// manager keeps the schedule; whenever it stores one of the automatic kind, this fills in the time.
#pragma once

#include <atomic>
#include <optional>

#include "platform/product/updater_events.h"
#include "platform/tessel/records/requests.h"
#include "platform/tessel/records/schedule.h"
#include "wud_platform/bl/interfaces/auto_update.h"
#include "wud_platform/bl/interfaces/bases_info.h"
#include "wud_platform/bl/interfaces/idle_detector.h"
#include "wud_platform/bl/interfaces/persistent_storage.h"
#include "wud_platform/bl/interfaces/product_states.h"
#include "wud_platform/bl/interfaces/update_state.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {

class AutoUpdate final : public Logic<IAutoUpdate, IAutoUpdatePeriods, IBasesInfoEvents,
                                      product::IUpdateProcessEvents> {
 public:
  // There may be no idle detector; the machine is never idle then.
  AutoUpdate(LogicEnvironment& environment, qon::objptr_t<IUpdateState> updateState,
             qon::objptr_t<IIdleDetector> idleDetector, qon::objptr_t<IProductStates> productStates,
             qon::objptr_t<IBasesInfo> basesInfo, const qon::objptr_t<IPersistentStorage>& storage);
  result_t FinalConstruct() override;

  result_t GetSuccessPeriod(std::uint32_t& minutes) override;
  result_t GetFailPeriod(std::uint32_t& minutes) override;
  result_t IsIdleUpdateNeeded() override;
  result_t IsUpdateAuto(bool& isAuto) override;
  result_t SetReducedBasesHandling(bool on) override;

  result_t NotifyUpdateAutoPeroid(std::uint32_t successMinutes, std::uint32_t failMinutes) override;

  result_t OnBasesInfoChanged(const product::BasesInfo& info, product::BasesType type,
                              BasesInfoEventReason reason) override;

  result_t OnUpdateStarted() override { return qon::sOk; }
  result_t OnUpdateReport(const product::UpdateReport&) override { return qon::sOk; }
  result_t OnUpdateFinished(std::uint32_t result) override;

 private:
  struct AutoUpdateTime {
    std::uint32_t time;        // seconds since 1970
    std::uint32_t startDelay;  // minutes
  };

  void OnStartupDelayed();
  void OnLastUpdateTimeChanged();
  void OnCustomizeSettings(const std::string& task, qon::RecordRef settings, std::uint32_t value,
                           std::uint32_t direction, std::uint32_t* extra);
  void OnIdleTasksStart(bool) { RescheduleAutoUpdate(); }
  void OnProfileModified(const tessel::cProfileBase& profile);
  void OnProfileSettingsChanged(const tessel::cProfileBase& profile);
  void OnPowerEvent(const tessel::cPowerEvent& event);
  void OnSystemTimeChanged();
  void OnTaskPreprocessed(const tessel::cProfileBase& task, qon::RecordRef parameters,
                          result_t result);
  void OnScheduledTaskStartDone(const tessel::cProfileBase& task, qon::RecordRef schedule,
                                bool isAllowed);
  void OnStartRefused(const tessel::cProfileBase& task);

  void ReadLastUpdateTime();
  // Lets the task manager ask for the time again.
  void RescheduleAutoUpdate();
  result_t RenewSchedule();
  bool MayRenew(const tessel::cTaskSchedule& schedule) const;
  void CustomizeUpdaterSchedule(tessel::cTaskSchedule& schedule) const;
  std::optional<bool> IsInternetNeeded() const;  // nothing when nobody can tell
  result_t RefreshAutoUpdateState();
  // "False" for yes.
  result_t IsScheduleNotAuto() const;

  std::uint32_t GetStartDelay() const;  // minutes
  bool AreBasesOld() const;
  std::uint32_t GetAutoUpdatePeriod() const;
  AutoUpdateTime GetNextAutoUpdateTime() const;
  bool IsAutoUpdateTimeReached() const;
  bool ShouldUpdateReducedBases() const;
  bool AreBasesReduced() const;

  const qon::objptr_t<IUpdateState> m_updateState;
  const qon::objptr_t<IIdleDetector> m_idleDetector;
  const qon::objptr_t<IProductStates> m_productStates;
  const qon::objptr_t<IBasesInfo> m_basesInfo;
  const StoredValue<std::uint32_t> m_failPeriod;
  const StoredValue<std::uint32_t> m_successPeriod;
  const std::uint32_t m_startTime;  // of this component, in seconds since 1970

  // Seconds since 1970, or kUnknownTime; empty until the start of the product is over.
  std::atomic<std::optional<std::uint32_t>> m_lastUpdateTime;
  std::atomic<bool> m_noUpdateFinishedYet{true};
  std::atomic<bool> m_isStarted{false};
  std::atomic<bool> m_isStateRefreshed{false};
  std::atomic<std::uint32_t> m_awakeSince{0};  // 0 when an update has come since
  // When the task manager last refused to start the updater.
  std::atomic<std::optional<std::uint32_t>> m_refusalTime;
  std::atomic<bool> m_handlesReducedBases{false};
  RetriedStep m_stateRefresh;
};

}  // namespace bl
