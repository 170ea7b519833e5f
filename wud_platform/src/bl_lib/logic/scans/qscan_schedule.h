// Decides when the quick scan may start by its schedule: while another scan or an update runs it
// waits, over restarts if need be, and starts when the last of them has ended. It ends when the
// user switches it off.
#pragma once

#include <atomic>
#include <set>
#include <string>

#include "platform/tessel/task_manager.h"
#include "qon/sync.h"
#include "wud_platform/bl/interfaces/persistent_storage.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {

class QscanSchedule final : public Logic<> {
 public:
  QscanSchedule(LogicEnvironment& environment, const qon::objptr_t<IPersistentStorage>& storage);

 private:
  enum class QscanState {
    kIdle,
    kStarted,
    kPaused,
    kHeld,       // paused beside another task: goes on after it
    kPostponed,  // its time came beside another task: starts after it
  };
  using Profile = const tessel::cProfileBase&;

  void OnStartupDelayed();
  void OnSettingsApplied(qon::RecordRef settings);
  void OnSettingsChanged(qon::RecordRef old, qon::RecordRef now);
  result_t OnPreprocessStartTask(Profile task, qon::RecordRef parameters);
  bool OnCheckSchedule(Profile task, qon::RecordRef schedule);
  void OnProfileModified(Profile task);
  void OnTaskStateChanged(Profile task);
  void OnCustomizeSettings(const std::string& profile, qon::RecordRef settings, std::uint32_t value,
                           std::uint32_t direction, std::uint32_t* extra);

  bool ShouldNotStart() const;
  // Succeeds when nothing waits any more, or another task will start it as it ends.
  result_t StartWaitingQscan();
  result_t TryStartScheduledQscan();
  void StopQscan();
  static bool IsWaiting(QscanState state);
  QscanState GetState() { return qon::CopyUnder(Lock(), m_state); }
  void SetState(QscanState state);
  void KeepPostponement();
  result_t RequestQscan(tessel::TaskRequest request) const;

  void OnQscanStateChanged(std::uint32_t state);
  void OnQscanPaused();
  // Whether a waiting quick scan is to be started now.
  bool CountConcurrentTask(Profile task);

  const StoredValue<bool> m_isPostponed;
  std::atomic<bool> m_isEnabledBySettings{true};
  std::atomic<bool> m_isStartedFromCommandLine{false};
  // Guarded by the component's lock.
  std::set<std::u16string> m_runningTasks;
  QscanState m_state = QscanState::kIdle;

  RetriedStep m_start = MakeRetriedStep([this] { return StartWaitingQscan(); });
};

}  // namespace bl
