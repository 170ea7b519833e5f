/*
 * Suspend puts both holds on, enables the resource saving mode and turns the scheduler off;
 * ResumeTasks undoes this once the machine has been up long enough. Resume works out the deadline
 * and keeps it in m_resumeAt, which also tells whether a resume is still owed: a suspend or a stop
 * clears it, and a late timer then finds nothing to do. The NYQ hold can end earlier, through
 * ResumeNyq, when the user has been active since the sleep. m_transition puts power events, timer
 * and activity in one order.
 */
#include "pause_tasks_in_hibernation.h"

#include "platform/qon/system_uptime.h"
#include "platform/tessel/messages.h"
#include "platform/windows/clock.h"
#include "qon/datetime.h"
#include "qon/system.h"
#include "wud_platform/bl/interfaces/scheduler.h"
#include "wud_platform/bl/logic_constructor.h"
#include "wud_platform/src/bl_lib/startup_helpers.h"

namespace bl {
namespace {

constexpr const char* kMode = resource_saving_mode::kHibernation;
constexpr std::int64_t kFileTimeMillisecond = qon::in_file_time::kMillisecond;

// All in milliseconds.
constexpr std::int64_t kShortSleep = 90'000;
constexpr std::uint64_t kUptimeAfterShortSleep = 300'000;
constexpr std::uint64_t kUptimeAfterLongSleep = 90'000;

// After 60 s of sleep, 60'000 is below kShortSleep and the uptime to reach is 300'000; after an
// hour it is 90'000. The difference is signed: a clock set back during the sleep makes it
// negative, which counts as a short sleep.
std::uint64_t UptimeToReach(qon::FileTime sleepTime) {
  const auto slept = static_cast<std::int64_t>(qon::GetCurrentUtcTime() - sleepTime);
  return slept / kFileTimeMillisecond < kShortSleep ? kUptimeAfterShortSleep
                                                    : kUptimeAfterLongSleep;
}

}  // namespace

const LogicConstructor kConstructor =
    Constructs<PauseTasksInHibernation, IResourceSavingTaskManager, IUserActivities,
               IUserActivityEvents, INyqBackgroundActivityControl, IAMBackgroundActivitiesControl>(
        0xB164E47B, AlsoShownAs({0x6F0EBDD6}));

PauseTasksInHibernation::PauseTasksInHibernation(
    LogicEnvironment& environment, qon::objptr_t<IResourceSavingTaskManager> taskManager,
    qon::objptr_t<IUserActivities> userActivities,
    const qon::objptr_t<IUserActivityEvents>& userActivityEvents,
    qon::objptr_t<INyqBackgroundActivityControl> nyqActivity,
    qon::objptr_t<IAMBackgroundActivitiesControl> antiMalwareActivity)
    : Logic(environment, "PauseTasksInHibernation"),
      m_taskManager(std::move(taskManager)),
      m_userActivities(std::move(userActivities)),
      m_nyqHold(GetServiceLocator(), std::move(nyqActivity)),
      m_antiMalwareHold(std::move(antiMalwareActivity)),
      m_wait(GetServiceLocator(), MakeTrackedHandler(&PauseTasksInHibernation::OnWaitOver)) {
  SubscribeMessage(tessel::kMachineEventsClass, tessel::kPowerEvent,
                   &PauseTasksInHibernation::OnPowerEvent);
  Connect(Signals().OnStop, &PauseTasksInHibernation::OnStop);
  AddConnection(userActivityEvents->SubscribeActivity(
      MakeTrackedHandler(&PauseTasksInHibernation::OnUserActivity)));
}

void PauseTasksInHibernation::OnPowerEvent(const tessel::cPowerEvent& event) {
  // Held over the whole transition. Resume calls CheckUserActivity, which locks again on this
  // thread, hence the recursive mutex.
  std::scoped_lock lock(m_transition);
  if (event.code == tessel::PowerEvent::kSuspend) Suspend();
  if (event.code == tessel::PowerEvent::kResume) Resume();
}

void PauseTasksInHibernation::OnStop() {
  {
    std::scoped_lock lock(m_transition);
    // The lock is free again before Stop, so a handler that waits for it can go on, finds no
    // deadline and returns.
    m_resumeAt.reset();
  }
  m_wait.Stop();
}

void PauseTasksInHibernation::Suspend() {
  m_isNyqResumePending = false;
  m_resumeAt.reset();
  m_wait.Cancel();
  m_nyqHold.Enter();
  m_antiMalwareHold.Enter();
  m_taskManager->EnableMode(kMode);
  Environment().GetScheduler()->EnableScheduler(false);
  // CheckUserActivity takes activity up to this moment for activity before the sleep.
  m_sleepTime = qon::GetCurrentUtcTime();
}

void PauseTasksInHibernation::Resume() {
  QON_TRACE(Tracer(), 700) << "Wait to resume tasks after hibernation";
  m_isNyqResumePending = true;
  qon::FileTime lastActivity = kNoTime;
  if (m_userActivities->GetLastActivityTime(lastActivity) == qon::sOk) {
    CheckUserActivity(lastActivity);
  }
  const std::uint64_t uptime = GetUptime();
  const std::uint64_t uptimeToReach = UptimeToReach(m_sleepTime);
  // With 300'000 to reach and an uptime of 100'000, 200'000 are left. An unknown uptime is 0 and
  // gives the full wait; one past the mark gives 0 instead of wrapping around.
  const std::uint64_t wait = uptime < uptimeToReach ? uptimeToReach - uptime : 0;
  // Must be set before the timer starts, since ResumeTasks returns at once without a deadline.
  m_resumeAt = windows::GetTickCount64() + wait;
  m_wait.Cancel();
  // Without a timer ResumeTasks gets its turn early; it tries the timer once more and, if that
  // fails too, resumes rather than leave the tasks paused.
  if (!m_wait.Start(static_cast<std::uint32_t>(wait))) OnWaitOver();
}

void PauseTasksInHibernation::OnWaitOver() {
  RetryUntilDone(&PauseTasksInHibernation::ResumeTasks);
}

// Too soon, when the wait was an earlier one or the timer is not exact.
void PauseTasksInHibernation::ResumeTasks() {
  std::scoped_lock lock(m_transition);
  if (!m_resumeAt) return;
  const std::uint64_t now = windows::GetTickCount64();
  const std::uint64_t rest = now < *m_resumeAt ? *m_resumeAt - now : 0;
  if (rest != 0 && m_wait.Start(static_cast<std::uint32_t>(rest))) return;
  QON_TRACE(Tracer(), 700) << "Resume tasks after hibernation";
  // Tells this deadline from a newer one: the mutex is recursive, so a power event that reaches
  // this thread during the calls below can clear or replace m_resumeAt, and its value must
  // survive.
  const auto ended = m_resumeAt;
  ResumeNyq();
  m_antiMalwareHold.Leave();
  m_taskManager->DisableMode(kMode);
  Environment().GetScheduler()->EnableScheduler(true);
  // Until now they were still to be resumed. The machine may have slept again meanwhile.
  if (m_resumeAt == ended) m_resumeAt.reset();
}

void PauseTasksInHibernation::OnUserActivity(qon::FileTime time) {
  if (m_isNyqResumePending) CheckUserActivity(time);
}

void PauseTasksInHibernation::CheckUserActivity(qon::FileTime time) {
  std::scoped_lock lock(m_transition);
  QON_TRACE(Tracer(), 700) << "Last user activity time " << qon::datetime_t{time}
                           << ", hibernation time " << qon::datetime_t{m_sleepTime};
  // An unknown time, kNoTime, counts as activity and ends the hold too.
  if (time != kNoTime && time <= m_sleepTime) return;
  QON_TRACE(Tracer(), 700)
      << "User activity detected after hibernation. Resuming NYQ without delay";
  ResumeNyq();
}

void PauseTasksInHibernation::ResumeNyq() {
  QON_TRACE(Tracer(), 700) << "Is Nyq resume pending " << m_isNyqResumePending.load();
  // The exchange lets one caller through per resume, whether user activity or ResumeTasks comes
  // first.
  if (m_isNyqResumePending.exchange(false)) m_nyqHold.Leave();
}

// In milliseconds; 0 when nobody knows.
std::uint64_t PauseTasksInHibernation::GetUptime() const {
  std::uint64_t uptime = 0;
  const result_t result = AskHost<system_services::ISystemUptime>(
      GetServiceLocator(), [&](auto& service) { return service.GetUptimeFromBoot(uptime); });
  if (qon::QON_SUCCEEDED(result)) return uptime / kFileTimeMillisecond;
  QON_TRACE(Tracer(), 300) << "cannot get system uptime, err = " << qon::Hex(result);
  return 0;
}

}  // namespace bl
