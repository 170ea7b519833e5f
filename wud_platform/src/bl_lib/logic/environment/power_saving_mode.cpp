/*
 * A schedule polls the power source, and CheckPower passes a change on to the task manager and to
 * the subscribers, with m_power as the last known state. Apart from that, the user's SaveBattery
 * setting decides which task types are tied to the mode and whether their stored schedules carry
 * the power saving flag. ApplySetting does both, and SetFlag puts the flag on or takes it off
 * according to m_savesBattery. m_flaggedTasks follows the profiles themselves: it reads them at
 * startup and again when one is modified. Steps that can fail for a while go through
 * RetryUntilDone or m_scanFlags.
 */
#include "power_saving_mode.h"

#include <algorithm>

#include "platform/tessel/legacy_bl_service.h"
#include "platform/tessel/records/product_settings.h"
#include "qon/sync.h"
#include "qon/utf.h"
#include "wud_platform/bl/interfaces/scheduler.h"
#include "wud_platform/bl/logic_constructor.h"
#include "wud_platform/src/bl_lib/startup_helpers.h"

namespace bl {
namespace {

constexpr const char* kMode = resource_saving_mode::kPowerSaving;
constexpr std::uint32_t kBatterySchedule = 0x1CA979FA;
constexpr std::uint32_t kCheckPeriod = 10;  // seconds
constexpr result_t kOnBattery = qon::Code(0xA191000B);

// Scans get the flag whether or not their type is among the configured ones, so they have a step
// of their own.
const SuppressedTaskType kScans{tessel::task_type::kOds, TaskLaunch::kScheduled};

}  // namespace

const LogicConstructor kConstructor =
    Constructs<PowerSavingMode, IResourceSavingTaskManager>(0xB3D6407F, Inside<IPowerSavingMode>());

PowerSavingMode::PowerSavingMode(LogicEnvironment& environment,
                                 qon::objptr_t<IResourceSavingTaskManager> taskManager)
    : Logic(environment, "PowerSavingMode"),
      m_taskManager(taskManager),
      m_flaggedTasks(taskManager, kMode, tessel::kTaskFlagPowerSaving),
      m_scanFlags(MakeRetriedStep([this] { return FlagTasks({kScans}); })) {
  Connect(Signals().OnSettingsChanged, &PowerSavingMode::OnSettingsChanged);
  Connect(Signals().OnSettingsApplied, &PowerSavingMode::OnSettingsApplied);
  Connect(Signals().OnCustomizeSettings, &PowerSavingMode::OnCustomizeSettings);
  Connect(Signals().OnProfileModified, &PowerSavingMode::OnProfileModified);
  Connect(Signals().OnStartup, &PowerSavingMode::OnStartup);
  Connect(Signals().OnStop, &PowerSavingMode::OnStop);
  Connect(Signals().OnScheduledEvent, &PowerSavingMode::OnScheduledEvent);
}

result_t PowerSavingMode::SetSuppressedTaskTypes(const std::vector<SuppressedTaskType>& types) {
  return Guard([&] {
    // Stores the types and no more: the mode and the schedules take them over when ApplySetting
    // next runs.
    std::scoped_lock lock(Lock());
    m_suppressedTypes = types;
  });
}

bool PowerSavingMode::IsPowerSavingModeActive() {
  // Before the first poll the state is looked up here, so a caller can set off the mode change and
  // the signal itself. If the lookup fails, the state stays unknown and the answer is false.
  if (m_power == Power::kUnknown) Guard([this] { CheckPower(); });
  return m_power == Power::kBattery;
}

Connection PowerSavingMode::SubscribeStateChanged(std::function<void(bool isOnBattery)> handler) {
  return m_onStateChanged.Connect(std::move(handler));
}

void PowerSavingMode::CheckPower() {
  const bool isOnBattery = IsWorkingOnBattery();
  const Power power = isOnBattery ? Power::kBattery : Power::kMains;
  // Of two checks at once only the one that changes the value goes on. The first check changes
  // kUnknown and so counts as a change on mains too: the mode is disabled and the subscribers are
  // told.
  if (m_power.exchange(power) == power) return;
  isOnBattery ? m_taskManager->EnableMode(kMode) : m_taskManager->DisableMode(kMode);
  m_onStateChanged(isOnBattery);
}

void PowerSavingMode::OnSettingsChanged(qon::RecordRef before, qon::RecordRef now) {
  const auto* old = before.As<tessel::cBLBaseSettings>();
  const auto* changed = now.As<tessel::cBLBaseSettings>();
  // Both pointers are null for records of another type. An unchanged setting needs no work, as the
  // schedules follow it already.
  if (old && changed && old->SaveBattery != changed->SaveBattery) {
    ApplySetting(changed->SaveBattery);
    // They have had the flag since their schedules were stored, whatever types are configured.
    m_scanFlags.Take();
  }
}

void PowerSavingMode::OnSettingsApplied(qon::RecordRef settings) {
  if (const auto* own = settings.As<tessel::cBLBaseSettings>()) ApplySetting(own->SaveBattery);
}

void PowerSavingMode::ApplySetting(bool savesBattery) {
  // Stored first, because SetFlag reads it: a retry that runs late then writes the newest setting,
  // not the one that started it.
  m_savesBattery = savesBattery;
  RetryUntilDone(&PowerSavingMode::FlagSuppressedTasks);
  // With the setting off an empty list goes out, which releases the types given earlier.
  m_taskManager->SetModeTaskTypes(
      kMode, savesBattery ? GetSuppressedTypes() : std::vector<SuppressedTaskType>(), kOnBattery);
}

std::vector<SuppressedTaskType> PowerSavingMode::GetSuppressedTypes() {
  return qon::CopyUnder(Lock(), m_suppressedTypes);
}

result_t PowerSavingMode::FlagSuppressedTasks() { return FlagTasks(GetSuppressedTypes()); }

// A timetable begins anew when it is stored: those that are right already are left alone.
result_t PowerSavingMode::FlagTasks(const std::vector<SuppressedTaskType>& types) {
  QON_TRACE(Tracer(), 700) << "Battery saving mode is " << m_savesBattery.load();
  tessel::cProfileTree product;
  result_t result = Read(tessel::profile::kProduct, product);
  if (!qon::QON_SUCCEEDED(result)) return result;
  for (const tessel::cProfileTree& profile : product.children) {
    const std::string type = qon::ToUtf8(profile.type);
    // The type alone decides; how a task is launched plays no part here.
    if (std::ranges::find(types, type, &SuppressedTaskType::taskType) == types.end()) continue;
    tessel::cTaskSchedule schedule = profile.m_cfg.schedule;
    SetFlag(schedule);
    if (schedule.flags == profile.m_cfg.schedule.flags) continue;
    const result_t stored = Environment().GetTM().SetProfileInfo(profile.name, schedule);
    // One failure does not keep the other tasks from their flag, but it is returned so that the
    // step is retried. The retry passes over those that were stored, since their flags now match.
    if (!qon::QON_SUCCEEDED(stored)) result = stored;
  }
  return result;
}

void PowerSavingMode::SetFlag(tessel::cTaskSchedule& schedule) const {
  if (m_savesBattery) {
    schedule.flags |= tessel::kTaskFlagPowerSaving;
  } else {
    // Clears this one bit and keeps the other flags of the schedule.
    schedule.flags &= ~std::uint32_t{tessel::kTaskFlagPowerSaving};
  }
}

void PowerSavingMode::OnStartup(bool) {
  RetryUntilDone(&PowerSavingMode::ReadProfiles);
  // The first poll comes after ten seconds, like the later ones; until then
  // IsPowerSavingModeActive looks for itself.
  Environment().GetScheduler()->SetSimpleSchedule(
      kBatterySchedule,
      {.period = kCheckPeriod, .delay = kCheckPeriod, .name = "Check battery state"});
}

result_t PowerSavingMode::ReadProfiles() { return m_flaggedTasks.ReadAll(Environment().GetTM()); }

void PowerSavingMode::OnStop() { Environment().GetScheduler()->DeleteSchedule(kBatterySchedule); }

void PowerSavingMode::OnScheduledEvent(std::uint32_t id) {
  // Events of other schedules arrive here as well.
  if (id == kBatterySchedule) CheckPower();
}

void PowerSavingMode::OnProfileModified(const tessel::cProfileBase& profile) {
  const std::string name = qon::ToUtf8(profile.name);
  // The lambda holds its own copy of the name, as a retry can run when the profile reference is no
  // longer valid.
  RetryUntilDone(name, [this, name] { return m_flaggedTasks.Read(Environment().GetTM(), name); });
}

// The user interface knows nothing of the flag: a schedule that it stores comes without.
void PowerSavingMode::OnCustomizeSettings(const std::string& profile, qon::RecordRef settings,
                                          std::uint32_t, std::uint32_t direction, std::uint32_t*) {
  auto* schedule = settings.As<tessel::cTaskSchedule>();
  // Records other than a schedule, and settings on their way to the task, pass unchanged.
  if (!schedule || direction == tessel::kSettingsToTask) return;
  tessel::cProfileBase task;
  if (!qon::QON_SUCCEEDED(Read(profile, task))) {
    // Without the profile the type is unknown, and the schedule goes on as it came. The scan step
    // puts the flag in order afterwards.
    m_scanFlags.TakeLater();
  } else if (task.type == tessel::task_type::kOds) {
    SetFlag(*schedule);
  }
}

result_t PowerSavingMode::Read(const tessel::ProfileName& profile, qon::RecordRef record) const {
  return Environment().GetTM().GetProfileInfo(profile, record,
                                              tessel::ITaskManager::kWithoutSettings);
}

}  // namespace bl
