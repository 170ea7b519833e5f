#include "idle_detector.h"

#include "common/schedule_at.h"
#include "platform/tessel/task_manager.h"
#include "qon/datetime.h"
#include "qon/sync.h"
#include "wud_platform/bl/interfaces/scheduler.h"
#include "wud_platform/bl/logic_constructor.h"
#include "wud_platform/bl/product_sync_data.h"

namespace bl {
namespace {

constexpr const char* kMode = resource_saving_mode::kSystemBusy;
constexpr std::uint32_t kIdleSchedule = 0x6B1953BD;
constexpr std::uint32_t kIdleTasksSchedule = 0xC762603C;
constexpr std::uint32_t kProfilesSchedule = 0xF7036460;
constexpr std::uint32_t kIdleAfter = 60;  // seconds
constexpr std::int64_t kSettingsApplyIn = qon::MakeTimeSpan(0, 0, 0, 10);

bool IsScheduled(IScheduler& scheduler, std::uint32_t id) {
  return scheduler.GetSchedule(id) != qon::eNotFound;
}

bool IsForIdleTimes(const tessel::cCfg& configuration) {
  return configuration.schedule.flags & tessel::kTaskFlagStationLocked;
}

}  // namespace

const LogicConstructor kConstructor =
    Constructs<IdleDetector, IStationLocked, IPowerSavingMode, IResourceSavingTaskManager>(
        0xCB72F637, Inside<IIdleDetector>(), AlsoShownAs({IScreenSaverStateSink::iid}));

IdleDetector::IdleDetector(LogicEnvironment& environment, qon::objptr_t<IStationLocked> station,
                           qon::objptr_t<IPowerSavingMode> powerSaving,
                           qon::objptr_t<IResourceSavingTaskManager> taskManager)
    : PipelinedLogic(environment, "IdleDetector"),
      m_station(std::move(station)),
      m_powerSaving(std::move(powerSaving)),
      m_taskManager(taskManager),
      m_flaggedTasks(taskManager, kMode, tessel::kTaskFlagStationLocked) {}

result_t IdleDetector::FinalConstruct() {
  Connect(Signals().OnStartup, &IdleDetector::OnStartup);
  Connect(Signals().OnStartupDelayed, &IdleDetector::OnStartupDelayed);
  Connect(Signals().OnScheduledEvent, &IdleDetector::OnScheduledEvent);
  Connect(Signals().OnProfileSettingsChanging, &IdleDetector::OnProfileSettingsChanging);
  Connect(Signals().OnProfileModified, &IdleDetector::OnProfileModified);
  AddConnection(
      m_station->SubscribeLockStateChanged(MakeTrackedHandler(&IdleDetector::OnInputChanged)));
  AddConnection(
      m_powerSaving->SubscribeStateChanged(MakeTrackedHandler(&IdleDetector::OnInputChanged)));
  return qon::sOk;
}

result_t IdleDetector::SetScreenSaverState(bool isRunning) {
  return Guard([&] {
    if (m_isScreenSaverRunning.exchange(isRunning) == isRunning) return;
    QON_TRACE(Tracer(), 700) << "Screen saver state set to '"
                             << (isRunning ? "running" : "not running") << "'";
    QueueUpdate();
  });
}

void IdleDetector::Queue(void (IdleDetector::*step)()) {
  PostTask([this, step] { (this->*step)(); });
}

// Busy at once, idle only by the schedule; one that runs already is not put off.
void IdleDetector::Update() {
  const auto scheduler = Environment().GetScheduler();
  const bool isUserAway = IsUserAway();
  if (!isUserAway) {
    QON_TRACE(Tracer(), 700) << "Deleting idle start schedule";
    scheduler->DeleteSchedule(kIdleSchedule);
    SetIdle(false);
    SwitchBusyMode(true);
  } else if (!IsScheduled(*scheduler, kIdleSchedule)) {
    scheduler->SetSimpleSchedule(
        kIdleSchedule, {.delay = kIdleAfter, .name = "Idle state start schedule", .flag = true});
  }
  const bool savesPower = m_powerSaving->IsPowerSavingModeActive();
  UpdateIdleTasks(isUserAway && !savesPower);
}

void IdleDetector::UpdateIdleTasks(bool mayStart) {
  const auto scheduler = Environment().GetScheduler();
  if (!mayStart) {
    QON_TRACE(Tracer(), 700) << "Deleting idle delayed start schedule";
    scheduler->DeleteSchedule(kIdleTasksSchedule);
    if (m_areIdleTasksNotified) NotifyIdleTasks(false);
    QON_TRACE(Tracer(), 700)
        << "Idle tasks start condition has disappeared, no idle tasks start scheduled";
  } else if (!m_areIdleTasksNotified && !IsScheduled(*scheduler, kIdleTasksSchedule)) {
    const std::uint32_t delay = GetIdleTasksDelay();
    QON_TRACE(Tracer(), 700) << "Idle tasks start condition appears, idle tasks start will be in "
                             << delay << " seconds.";
    scheduler->SetSimpleSchedule(
        kIdleTasksSchedule,
        {.delay = delay, .value = 0xF, .name = "Idle tasks delayed start schedule", .flag = true});
  }
}

std::uint32_t IdleDetector::GetIdleTasksDelay() const {
  return ReadProductSetting(Environment().Core(), &tessel::cProductSettings::IdleTasksDelay);
}

void IdleDetector::OnScheduledEvent(std::uint32_t id) {
  if (id == kIdleSchedule) Queue(&IdleDetector::BecomeIdle);
  if (id == kIdleTasksSchedule) Queue(&IdleDetector::StartIdleTasks);
  if (id == kProfilesSchedule) UpdateChangedProfiles();
}

// The user may have come back in the moment in which the time was over. The time of the idle tasks
// may have been over too early for them.
void IdleDetector::BecomeIdle() {
  if (!IsUserAway()) return;
  SetIdle(true);
  SwitchBusyMode(false);
  UpdateIdleTasks(!m_powerSaving->IsPowerSavingModeActive());
}

// So may the power have gone.
void IdleDetector::StartIdleTasks() {
  if (m_isIdle && !m_powerSaving->IsPowerSavingModeActive()) NotifyIdleTasks(true);
}

void IdleDetector::SetIdle(bool isIdle) {
  if (m_isIdle.exchange(isIdle) == isIdle) return;
  QON_TRACE(Tracer(), 700) << "System idle state changed to '" << (isIdle ? "idle" : "busy") << "'";
  Signals().OnSystemIdle(isIdle);
}

void IdleDetector::SwitchBusyMode(bool on) {
  on ? m_taskManager->EnableMode(kMode) : m_taskManager->DisableMode(kMode);
}

void IdleDetector::NotifyIdleTasks(bool mayRun) {
  m_areIdleTasksNotified = mayRun;
  QON_TRACE(Tracer(), 700) << "Notifying idle task start state is '" << (mayRun ? "idle" : "busy")
                           << "'";
  Signals().OnIdleTasksStart(mayRun);
}

void IdleDetector::OnStartupDelayed() { RetryUntilDone(&IdleDetector::ReadProfiles); }

result_t IdleDetector::ReadProfiles() {
  return TraceRefusal(m_flaggedTasks.ReadAll(Environment().GetTM()));
}

// The settings are only about to be stored: the profile is read when that is done.
void IdleDetector::OnProfileSettingsChanging(const std::string& profile, qon::RecordRef before,
                                             qon::RecordRef now) {
  const auto* old = before.As<tessel::cCfg>();
  const auto* changed = now.As<tessel::cCfg>();
  if (!old || !changed || IsForIdleTimes(*old) == IsForIdleTimes(*changed)) return;
  {
    std::scoped_lock lock(Lock());
    if (!m_changedProfiles.insert(profile).second) return;
  }
  QON_TRACE(Tracer(), 700) << "cStationLocked flag changed for " << profile
                           << ", schedule mode change after settings applied";
  tessel::cTaskSchedule schedule = ScheduleAt(qon::GetCurrentUtcTime() + kSettingsApplyIn);
  const std::string name = "Update cStationLocked mode for profile " + profile;
  Environment().GetScheduler()->SetSchedule(kProfilesSchedule, schedule, name.c_str());
}

void IdleDetector::UpdateChangedProfiles() {
  auto profiles = qon::TakeUnder(Lock(), m_changedProfiles);
  for (const std::string& profile : profiles) UpdateProfile(profile);
}

// A schedule that is stored alone is no change of the settings.
void IdleDetector::OnProfileModified(const tessel::cProfileBase& profile) {
  UpdateProfile(qon::ToUtf8(profile.name));
}

void IdleDetector::UpdateProfile(const std::string& profile) {
  RetryUntilDone(profile, [this, profile] {
    return TraceRefusal(m_flaggedTasks.Read(Environment().GetTM(), profile));
  });
}

result_t IdleDetector::TraceRefusal(result_t result) const {
  if (!qon::QON_SUCCEEDED(result)) {
    QON_TRACE(Tracer(), 300) << "Failed to get profile info. Error: " << qon::Hex(result);
  }
  return result;
}

}  // namespace bl
