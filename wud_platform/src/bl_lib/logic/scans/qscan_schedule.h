// Decides when the quick scan may start by its schedule: while another scan or an update runs it
// waits, and starts when the last of them has ended. It ends when the user switches it off.
#pragma once

#include <atomic>
#include <set>
#include <string>

#include "platform/tessel/task_manager.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {

class QscanSchedule final : public Logic<> {
 public:
  explicit QscanSchedule(LogicEnvironment& environment);

 private:
  enum class QscanState { kIdle, kStarted, kWaiting };
  using Profile = const tessel::cProfileBase&;

  void OnSettingsApplied(qon::RecordRef settings);
  void OnSettingsChanged(qon::RecordRef old, qon::RecordRef now);
  result_t OnPreprocessStartTask(Profile task, qon::RecordRef parameters);
  bool OnCheckSchedule(Profile task, qon::RecordRef schedule);
  void OnTaskStateChanged(Profile task);
  void OnCustomizeSettings(const std::string& profile, qon::RecordRef settings, std::uint32_t value,
                           std::uint32_t direction, std::uint32_t* extra);

  bool ShouldNotStart() const;
  void TryStartScheduledQscan();
  void StopQscan();
  bool IsWaiting();
  void SetState(QscanState state);
  result_t RequestQscan(tessel::TaskRequest request) const;

  void OnQscanStateChanged(std::uint32_t state);
  // Whether a waiting quick scan is to be started now. It waits no longer then.
  bool CountConcurrentTask(Profile task);

  std::atomic<bool> m_isEnabledBySettings{true};
  std::atomic<bool> m_isStartedFromCommandLine{false};
  // Guarded by the component's lock.
  std::set<std::u16string> m_runningTasks;
  QscanState m_state = QscanState::kIdle;
};

}  // namespace bl
