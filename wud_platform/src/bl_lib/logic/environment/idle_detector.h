// Finds the time for tasks that nobody should notice: the machine is idle once its station has been
// locked, or the screen saver has run, for a minute. Until then it is busy, and tasks that are only
// for idle times are held back. After a longer while, and not on battery, idle tasks may start.
#pragma once

#include <atomic>
#include <set>

#include "flagged_tasks.h"
#include "wud_platform/bl/interfaces/idle_detector.h"
#include "wud_platform/bl/interfaces/power_saving_mode.h"
#include "wud_platform/bl/interfaces/station_locked.h"
#include "wud_platform/bl/pipelined_logic.h"

namespace bl {

class IdleDetector final : public PipelinedLogic<IIdleDetector, IScreenSaverStateSink> {
 public:
  IdleDetector(LogicEnvironment& environment, qon::objptr_t<IStationLocked> station,
               qon::objptr_t<IPowerSavingMode> powerSaving,
               qon::objptr_t<IResourceSavingTaskManager> taskManager);

  result_t FinalConstruct() override;

  bool IsSystemIdle() override { return m_isIdle; }
  result_t SetScreenSaverState(bool isRunning) override;

 private:
  void OnStartup(bool) { QueueUpdate(); }
  void OnInputChanged(bool) { QueueUpdate(); }
  void OnStartupDelayed();
  void OnScheduledEvent(std::uint32_t id);
  void OnProfileSettingsChanging(const std::string& profile, qon::RecordRef before,
                                 qon::RecordRef now);
  void OnProfileModified(const tessel::cProfileBase& profile);

  // All decisions are made one after another, each from what holds at that moment.
  void Queue(void (IdleDetector::*step)());
  void QueueUpdate() { Queue(&IdleDetector::Update); }
  void Update();
  void UpdateIdleTasks(bool mayStart);
  void BecomeIdle();
  void StartIdleTasks();

  bool IsUserAway() const { return m_station->IsStationLocked() || m_isScreenSaverRunning; }
  void SetIdle(bool isIdle);
  void SwitchBusyMode(bool on);
  void NotifyIdleTasks(bool mayRun);
  std::uint32_t GetIdleTasksDelay() const;
  void UpdateChangedProfiles();
  result_t ReadProfiles();
  void UpdateProfile(const std::string& profile);
  result_t TraceRefusal(result_t result) const;

  const qon::objptr_t<IStationLocked> m_station;
  const qon::objptr_t<IPowerSavingMode> m_powerSaving;
  const qon::objptr_t<IResourceSavingTaskManager> m_taskManager;
  const FlaggedTasks m_flaggedTasks;
  std::atomic<bool> m_isIdle{false};
  std::atomic<bool> m_isScreenSaverRunning{false};
  bool m_areIdleTasksNotified = false;      // only the pipeline uses it
  std::set<std::string> m_changedProfiles;  // guarded by the component's lock
};

}  // namespace bl
