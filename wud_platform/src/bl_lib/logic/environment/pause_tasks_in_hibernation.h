// Keeps the product quiet while the machine sleeps, and until it has been up for a while again: a
// machine that wakes up has enough to do. Only the cloud network is back as soon as the user is.
#pragma once

#include <atomic>
#include <optional>

#include "background_holds.h"
#include "platform/tessel/records/requests.h"
#include "qon/datetime.h"
#include "wud_platform/bl/delayed_call.h"
#include "wud_platform/bl/interfaces/resource_saving_task_manager.h"
#include "wud_platform/bl/interfaces/user_activities.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {

class PauseTasksInHibernation final : public Logic<> {
 public:
  PauseTasksInHibernation(LogicEnvironment& environment,
                          qon::objptr_t<IResourceSavingTaskManager> taskManager,
                          qon::objptr_t<IUserActivities> userActivities,
                          const qon::objptr_t<IUserActivityEvents>& userActivityEvents,
                          qon::objptr_t<INyqBackgroundActivityControl> nyqActivity,
                          qon::objptr_t<IAMBackgroundActivitiesControl> antiMalwareActivity);

 private:
  static constexpr qon::FileTime kNoTime = ~qon::FileTime{0};

  void OnPowerEvent(const tessel::cPowerEvent& event);
  void OnStop();
  void OnUserActivity(qon::FileTime time);

  void Suspend();
  void Resume();
  void OnWaitOver();
  void ResumeTasks();
  void CheckUserActivity(qon::FileTime time);
  void ResumeNyq();
  std::uint64_t GetUptime() const;

  const qon::objptr_t<IResourceSavingTaskManager> m_taskManager;
  const qon::objptr_t<IUserActivities> m_userActivities;

  // Guards the following, and is held while tasks are paused and resumed: a suspend that comes in
  // between must have the last word.
  std::recursive_mutex m_transition;
  NyqExecutionModeHolder m_nyqHold;
  ExecutionHold m_antiMalwareHold;
  qon::FileTime m_sleepTime = kNoTime;
  // In ticks of the machine.
  std::optional<std::uint64_t> m_resumeAt;
  std::atomic<bool> m_isNyqResumePending{false};

  DelayedCall m_wait;
};

}  // namespace bl
