/*
 * Keeps the updater's automatic schedule at a single next run. Finished updates, new bases,
 * changed settings, a wake-up, a new system time and refused starts all lead to
 * RescheduleAutoUpdate, which does nothing until the delayed startup has come. RenewSchedule then
 * stores the schedule with one bit flipped, and the time itself is put in by
 * CustomizeUpdaterSchedule when the updater's settings are customized. GetNextAutoUpdateTime is
 * the one source of that time, and the question whether to update while the machine is idle uses
 * it too. A separate step keeps the item that says updates are manual.
 */
#include "auto_update.h"

#include <algorithm>

#include "platform/product/tasks.h"
#include "platform/tessel/legacy_bl_service.h"
#include "platform/tessel/messages.h"
#include "platform/tessel/records/updater_settings.h"
#include "platform/tessel/task_manager.h"
#include "qon/datetime.h"
#include "qon/tessel_result.h"
#include "wud_platform/bl/interfaces/product_state_items.h"
#include "wud_platform/bl/logic_constructor.h"
#include "wud_platform/bl/product_sync_data.h"
#include "wud_platform/src/bl_lib/startup_helpers.h"

namespace bl {
namespace {

using tessel::cTaskSchedule;
using tessel::ScheduleMode;

constexpr char kSource[] = "logic\\auto_update";
constexpr char kSection[] = "AutoUpdate";
// Stands for an update that never took place, while an empty m_lastUpdateTime means that the time
// has not been read yet. It has to be sorted out before any sum, as adding a period to it would
// wrap around.
constexpr std::uint32_t kUnknownTime = 0xFFFFFFFF;
constexpr std::uint32_t kDefaultStartDelay = 15;       // minutes
constexpr std::uint32_t kLongestDelayOfOldBases = 2;   // minutes, which the network may need
constexpr std::uint32_t kLongestPeriod = 7 * 24 * 60;  // minutes, whoever asks for more
// A bit of the schedule without a meaning of its own. The task manager takes a schedule for a new
// one only when something in it differs.
constexpr std::uint32_t kChangeMark = 4;

struct TimeText {
  std::uint32_t time;
  friend qon::TraceStream& operator<<(qon::TraceStream& stream, TimeText text) {
    if (text.time == kUnknownTime) return stream << "unknown time";
    return stream << qon::FormatFileTimeUtc(ToFileTime(text.time, 0));
  }
};

std::uint32_t Now() { return qon::FileTimeToUnixSeconds(qon::GetCurrentUtcTime()); }

// Gives what the wall clock shows, counted as if it were UTC: two hours east of UTC, 12:00 becomes
// the number for 14:00. It compares only with other local times.
std::uint32_t ToLocalTime(std::uint32_t time) {
  return qon::FileTimeToUnixSeconds(qon::datetime::detail::SystemTimeToFileTime(
      qon::datetime::ToLocalSystemTime(ToFileTime(time, 0))));
}

// The cap is 10080 minutes, or 604800 seconds. It also keeps the later multiplication by 60 within
// 32 bits, whatever is stored.
std::uint32_t ReadPeriod(const StoredValue<std::uint32_t>& minutes) {
  return std::min(minutes.Get(), kLongestPeriod);
}

result_t ReadSchedule(const LogicEnvironment& environment, cTaskSchedule& schedule) {
  return environment.GetTM().GetProfileInfo(tessel::profile::kUpdater, schedule);
}

}  // namespace

// Only the idle detector is optional, so it alone may be null and is tested before use.
const LogicConstructor kConstructor =
    Constructs<AutoUpdate, IUpdateState, Optional<IIdleDetector>, IProductStates, IBasesInfo,
               IPersistentStorage>(0x288A7440, Inside<IAutoUpdate>());

// Until other periods are stored, 20 minutes follow a failed update and 120 a successful one. The
// start time is taken here, as the first update is counted from it.
AutoUpdate::AutoUpdate(LogicEnvironment& environment, qon::objptr_t<IUpdateState> updateState,
                       qon::objptr_t<IIdleDetector> idleDetector,
                       qon::objptr_t<IProductStates> productStates,
                       qon::objptr_t<IBasesInfo> basesInfo,
                       const qon::objptr_t<IPersistentStorage>& storage)
    : Logic(environment, "AutoUpdate"),
      m_updateState(std::move(updateState)),
      m_idleDetector(std::move(idleDetector)),
      m_productStates(std::move(productStates)),
      m_basesInfo(std::move(basesInfo)),
      m_failPeriod(storage, kSection, "FailPeriod", 20),
      m_successPeriod(storage, kSection, "SuccessPeriod", 120),
      m_startTime(Now()),
      m_stateRefresh(MakeRetriedStep([this] { return RefreshAutoUpdateState(); })) {
  Connect(Signals().OnStartupDelayed, &AutoUpdate::OnStartupDelayed);
  Connect(Signals().OnUpdaterTaskFinished, &AutoUpdate::OnLastUpdateTimeChanged);
  Connect(Signals().OnCustomizeSettings, &AutoUpdate::OnCustomizeSettings);
  Connect(Signals().OnIdleTasksStart, &AutoUpdate::OnIdleTasksStart);
  Connect(Signals().OnProfileModified, &AutoUpdate::OnProfileModified);
  Connect(Signals().OnTaskChanged, &AutoUpdate::OnProfileSettingsChanged);
  Connect(Signals().OnTaskPreprocessed, &AutoUpdate::OnTaskPreprocessed);
  Connect(Signals().OnScheduledTaskStartDone, &AutoUpdate::OnScheduledTaskStartDone);
  SubscribeMessage(tessel::kMachineEventsClass, tessel::kPowerEvent, &AutoUpdate::OnPowerEvent);
  SubscribeMessage(tessel::kSystemTimeClass, tessel::kSystemTimeChanged,
                   &AutoUpdate::OnSystemTimeChanged);
}

result_t AutoUpdate::FinalConstruct() {
  SubscribeEvents<IBasesInfoEventsSubscription>(this);
  // Without these events the time of the next update still follows from that of the last one.
  qon::TraceFailedResult(Tracer(), kSource, 214, "updater events",
                         SubscribeEvents<product::IUpdateProcessEventsSource>(this),
                         "Can't subscribe to updater::IUpdateProcessEventsSubscription");
  return qon::sOk;
}

// Comes again whenever the host asks for it.
void AutoUpdate::OnStartupDelayed() {
  // Has to come first, or the rescheduling at the end of this method would do nothing.
  m_isStarted = true;
  m_stateRefresh.Take();
  OnLastUpdateTimeChanged();
}

void AutoUpdate::ReadLastUpdateTime() {
  const std::uint64_t time = m_updateState->GetLastUpdateTime();
  m_lastUpdateTime = time == IUpdateState::kNever ? kUnknownTime : qon::FileTimeToUnixSeconds(time);
}

void AutoUpdate::OnLastUpdateTimeChanged() {
  ReadLastUpdateTime();
  // Once the updater has run, the wait after a wake-up is over, and an overdue time is no longer
  // moved because of it.
  m_awakeSince = 0;
  RescheduleAutoUpdate();
}

result_t AutoUpdate::OnUpdateFinished(std::uint32_t) {
  return Guard([&] {
    QON_TRACE(Tracer(), 700) << "Update is finished";
    // Set before the rescheduling, so that the new schedule already goes without the start delay.
    m_noUpdateFinishedYet = false;
    RescheduleAutoUpdate();
  });
}

result_t AutoUpdate::OnBasesInfoChanged(const product::BasesInfo&, product::BasesType type,
                                        BasesInfoEventReason reason) {
  // Rejected bases change neither the age nor the type of those in use, which are what the next
  // time depends on.
  if (reason == BasesInfoEventReason::kRejected) return qon::sOk;
  return Guard([&] {
    QON_TRACE(Tracer(), 700) << "OnBasesTypeChanged: " << type;
    RescheduleAutoUpdate();
  });
}

// Only refreshes the item about manual updates; the schedule is renewed by the handler of changed
// settings below.
void AutoUpdate::OnProfileModified(const tessel::cProfileBase& profile) {
  if (profile.name != tessel::profile::kUpdater) return;
  QON_TRACE(Tracer(), 700) << "Updater profile modified";
  m_stateRefresh.Take();
}

void AutoUpdate::OnProfileSettingsChanged(const tessel::cProfileBase& profile) {
  if (profile.name != tessel::profile::kUpdater) return;
  QON_TRACE(Tracer(), 700) << "Updater settings changed";
  RescheduleAutoUpdate();
}

void AutoUpdate::OnPowerEvent(const tessel::cPowerEvent& event) {
  switch (event.code) {
    case tessel::PowerEvent::kSuspend:
    case tessel::PowerEvent::kStandbyBegins:
      QON_TRACE(Tracer(), 700) << "Entering power save mode";
      break;
    case tessel::PowerEvent::kResume:
    case tessel::PowerEvent::kStandbyEnds:
      QON_TRACE(Tracer(), 700) << "Leave power save mode";
      // Each wake-up replaces the moment of the one before, so the delay counts from the latest.
      m_awakeSince = Now();
      RescheduleAutoUpdate();
      break;
  }
}

// A time that was right by a clock that was ahead could be years away now.
void AutoUpdate::OnSystemTimeChanged() {
  QON_TRACE(Tracer(), 700) << "System time is changed";
  RescheduleAutoUpdate();
}

// A start can be turned down here or in OnScheduledTaskStartDone; both end in OnStartRefused.
void AutoUpdate::OnTaskPreprocessed(const tessel::cProfileBase& task, qon::RecordRef,
                                    result_t result) {
  if (!qon::QON_SUCCEEDED(result)) OnStartRefused(task);
}

void AutoUpdate::OnScheduledTaskStartDone(const tessel::cProfileBase& task, qon::RecordRef,
                                          bool isAllowed) {
  if (!isAllowed) OnStartRefused(task);
}

// The schedule holds a single run: without a new one, a refused update would be the last. Not from
// inside of the start, which the task manager has yet to give up.
void AutoUpdate::OnStartRefused(const tessel::cProfileBase& task) {
  if (task.name != tessel::profile::kUpdater) return;
  // Noted before the call is queued. The new schedule keeps a whole fail period away from this
  // moment; without that, an overdue update would be set for now and could be refused again at
  // once, over and over.
  m_refusalTime = Now();
  FireAsync([this] { RescheduleAutoUpdate(); });
}

void AutoUpdate::RescheduleAutoUpdate() {
  // Nothing is lost before the start, as OnStartupDelayed reschedules by itself.
  if (m_isStarted) RetryUntilDone(&AutoUpdate::RenewSchedule);
}

result_t AutoUpdate::RenewSchedule() {
  // The end of the running task calls OnLastUpdateTimeChanged, which reschedules with the new
  // time. Answering sFalse counts as success, not as an error.
  if (ProductSyncDataAccessor(Environment().Core(), false).GetData().isUpdaterRunning) {
    QON_TRACE(Tracer(), 700) << "Rescheduling was postponed because updater running";
    return qon::sFalse;
  }
  ReadLastUpdateTime();  // an update may have ended just now, and be told next
  QON_TRACE(Tracer(), 700) << "RescheduleAutoUpdate";
  cTaskSchedule schedule;
  // The stored schedule is read first and written back, so that fields which are not touched here
  // keep their values.
  result_t result = ReadSchedule(Environment(), schedule);
  if (!qon::QON_SUCCEEDED(result)) {
    QON_TRACE(Tracer(), 300) << "Failed to query updater schedule, err = " << qon::Hex(result);
    return result;
  }
  if (!MayRenew(schedule)) return qon::sFalse;
  // Flipping makes two writes in a row differ while the other bits stay: flags of 1 become 5, then
  // 1 again.
  schedule.flags ^= kChangeMark;
  result = Environment().GetTM().SetProfileInfo(tessel::profile::kUpdater, schedule);
  if (!qon::QON_SUCCEEDED(result)) {
    QON_TRACE(Tracer(), 300) << "Failed to set updater schedule, err = " << qon::Hex(result);
  }
  return result;
}

// A timetable of the user's own begins anew whenever it is stored: "every two hours" would never
// come on a machine on which something happens each hour.
bool AutoUpdate::MayRenew(const cTaskSchedule& schedule) const {
  if (schedule.mode == ScheduleMode::kAutomatic) return true;
  const std::optional<bool> needsInternet = IsInternetNeeded();
  // If the need is unknown, the timetable is left alone. If, say, a folder has become a source
  // while the schedule still asks for the internet, it is stored once more; as soon as both agree,
  // this is false again.
  return needsInternet && *needsInternet != bool(schedule.needsInternet);
}

void AutoUpdate::OnCustomizeSettings(const std::string& task, qon::RecordRef settings,
                                     std::uint32_t, std::uint32_t direction, std::uint32_t*) {
  auto* schedule = settings.As<cTaskSchedule>();
  // The record may be of another type, which gives null here. Settings on their way to the task
  // are left as they are; in the other case the schedule is changed in place.
  if (!schedule || direction == tessel::kSettingsToTask || task != tessel::profile::kUpdater) {
    return;
  }
  QON_TRACE(Tracer(), 700) << "Updater settings customized";
  CustomizeUpdaterSchedule(*schedule);
}

void AutoUpdate::CustomizeUpdaterSchedule(cTaskSchedule& schedule) const {
  // When the sources cannot be read, the need that is already stored stays.
  schedule.needsInternet = IsInternetNeeded().value_or(schedule.needsInternet);
  QON_TRACE(Tracer(), 700) << "Is need internet " << schedule.needsInternet;
  if (schedule.mode != ScheduleMode::kAutomatic) return;
  // Copied once, so that the test and the sum below use the same value even if another refusal
  // comes in between.
  const std::optional<std::uint32_t> refusal = m_refusalTime;
  // One reading serves the whole calculation, as the first run is the local time now plus the
  // distance to the next time. For an overdue update that unsigned distance wraps, but so does the
  // sum, and the result is right: 100 seconds overdue gives the local time less 100.
  const std::uint32_t now = Now();
  AutoUpdateTime next = GetNextAutoUpdateTime();
  if (refusal && *refusal <= now) {  // else the clock was set back
    // With a refusal at 10:00 and a fail period of 20 minutes, an update due at 09:00 moves to
    // 10:20, while one due at 12:00 stays.
    next.time = std::max(next.time, *refusal + 60 * ReadPeriod(m_failPeriod));
  }
  schedule.type = tessel::ScheduleType::kOnce;
  schedule.runMissed = 1;
  schedule.startDelay = next.startDelay;
  // By the present difference to UTC, as the task manager takes it back. In the night in which the
  // clocks go back, the next time would else count as past, and the next one after it, too.
  schedule.firstRun = std::uint32_t{ToLocalTime(now) + (next.time - now)};
  QON_TRACE(Tracer(), 700) << "Updater OS start delay: " << next.startDelay;
  QON_TRACE(Tracer(), 700) << "Schedule first start run time = " << TimeText{next.time};
}

// No value means that the settings could not be read. Otherwise the answer is true only if at
// least one source is enabled and all enabled ones are servers or web addresses: servers together
// with a folder give false, as the folder can do without the internet.
std::optional<bool> AutoUpdate::IsInternetNeeded() const {
  product::OnDemandTaskConfig config;
  const result_t result = Guard([&] {
    const auto tasks = qon::GetInterface<product::IOnDemandTaskManager>(GetServiceLocator());
    return qon::TraceFailedResult(Tracer(), "on_demand_task_manager", 239, "GetTaskConfig",
                                  tasks->GetTaskConfig(tessel::profile::kUpdater, config),
                                  "OnDemandTaskManager::GetTaskConfig() failed");
  });
  const auto* settings = config.settings.As<tessel::cUpdaterTaskSettings>();
  if (!qon::QON_SUCCEEDED(result) || !settings) return std::nullopt;
  bool isAnyEnabled = false;
  for (const tessel::cUpdateSource& source : settings->sources) {
    if (!source.enabled) continue;
    isAnyEnabled = true;
    const bool isFolder = source.kind != tessel::cUpdateSource::kServers &&
                          source.kind != tessel::cUpdateSource::kWebAddress;
    if (isFolder) return false;
  }
  // With all sources disabled the loop finds nothing, and the answer is false.
  return isAnyEnabled;
}

// Many a laptop is never awake for as long as the whole delay.
std::uint32_t AutoUpdate::GetStartDelay() const {
  // The environment can replace the 15 minutes. Old bases only ever shorten the delay: 15 becomes
  // 2, but 1 stays 1.
  const auto delay = GetEnvironmentNumber(u"UpdaterOsStartDelay", kDefaultStartDelay);
  return AreBasesOld() ? std::min(delay, kLongestDelayOfOldBases) : delay;
}

bool AutoUpdate::AreBasesOld() const {
  product::BasesInfo info;
  // Bases count as old from exactly three days on. If the information cannot be read or its date
  // is not valid, they count as fresh and the full delay holds.
  return qon::QON_SUCCEEDED(m_basesInfo->GetBasesInfo(info)) &&
         info.state & product::BasesInfo::kDateValid &&
         info.basesTime + 3 * qon::in_file_time::kDay <= qon::GetCurrentUtcTime();
}

std::uint32_t AutoUpdate::GetAutoUpdatePeriod() const {
  const std::uint32_t fail = ReadPeriod(m_failPeriod);
  const std::uint32_t success = ReadPeriod(m_successPeriod);
  const bool isFailed = m_updateState->IsLastUpdateFailed();
  const bool isIdle = m_idleDetector && m_idleDetector->IsSystemIdle();
  // A failure outweighs idleness. With the default periods this gives 1200 seconds after a
  // failure, 3600 on an idle machine and 7200 otherwise; without a detector the machine never
  // counts as idle.
  const std::uint32_t period = isFailed ? fail * 60 : isIdle ? success * 60 / 2 : success * 60;
  QON_TRACE(Tracer(), 700) << "NextAutoUpdateTime info: last update failed: " << isFailed
                           << ", idle: " << isIdle << ", success period: " << success
                           << ", fail period: " << fail << ", next update period: " << period;
  return period;
}

AutoUpdate::AutoUpdateTime AutoUpdate::GetNextAutoUpdateTime() const {
  // Empty until the time has been read for the first time, which is not the same as an update that
  // never took place.
  const std::optional<std::uint32_t> last = m_lastUpdateTime;
  const std::uint32_t delay = GetStartDelay();
  const std::uint32_t now = Now();
  // The clock may have been set back since the start.
  const std::uint32_t first = std::min(now, m_startTime) + delay * 60;
  // The first update counts from the start of the product and not from this call: a start at 9:00
  // with a delay of 15 minutes gives 9:15 even when asked at 9:40, so it is then due at once.
  if (!last) {
    QON_TRACE(Tracer(), 600) << "GetNextAutoUpdateTime: last update time is not detected";
    return {first, delay};
  }
  QON_TRACE(Tracer(), 600) << "GetNextAutoUpdateTime: last update time is " << TimeText{*last};
  // Only the first update since the start has to wait for the system to settle; after it, the
  // delay is 0.
  const std::uint32_t startDelay = m_noUpdateFinishedYet ? delay : 0;
  if (*last == kUnknownTime) {
    QON_TRACE(Tracer(), 600) << "GetNextAutoUpdateTime: unknown last update time";
    // A fresh installation with reduced bases skips both the wait and the start delay.
    if (ShouldUpdateReducedBases()) return {now, 0};
    return {first, startDelay};
  }
  // A last update in the future means that the clock was set back. Counting on from it could put
  // the next update off for as long as the clock was ahead.
  if (now < *last) {
    QON_TRACE(Tracer(), 600) << "GetNextAutoUpdateTime: use current time instead of last update "
                                "time (lastUpdateTime > currentTime)";
    return {now, startDelay};
  }
  // The last update is not later than now, and the period is a week at most, so the result is
  // never more than a week ahead.
  std::uint32_t next = *last + GetAutoUpdatePeriod();
  // The network needs a while after the machine has woken up. Not from now on: whatever asks for
  // the time meanwhile would put the update off again.
  const std::uint32_t awakeSince = m_awakeSince;
  // Applies only to an overdue update. Due at 3:00, with a wake-up at 10:00 and a delay of 15
  // minutes, it moves to 10:15, and a second call at 10:10 gives 10:15 again. The smaller of the
  // two times guards against a clock set back since the wake-up.
  if (awakeSince != 0 && next < now) next = std::min(now, awakeSince) + delay * 60;
  QON_TRACE(Tracer(), 700) << "NextAutoUpdateTime: " << TimeText{next};
  return {next, startDelay};
}

// Looks at the time alone; the start delay that comes with it plays no part.
bool AutoUpdate::IsAutoUpdateTimeReached() const { return GetNextAutoUpdateTime().time <= Now(); }

bool AutoUpdate::ShouldUpdateReducedBases() const {
  const char* outcome = "should update reduced bases";
  bool should = false;
  // All three conditions must hold, and the trace names the first that does not.
  if (!m_handlesReducedBases) {
    outcome = "product ignores reduced bases case";
  } else if (GetStartKind() != StartKind::kFirstSinceInstall) {
    outcome = "not firstStartAfterInstall";
  } else if (!AreBasesReduced()) {
    outcome = "bases are not reduced";
  } else {
    should = true;
  }
  QON_TRACE(Tracer(), 700) << "ShouldUpdateReducedBases: " << outcome;
  return should;
}

bool AutoUpdate::AreBasesReduced() const {
  product::BasesType type{};
  if (!qon::QON_SUCCEEDED(m_basesInfo->GetBasesType(type))) {
    QON_TRACE(Tracer(), 500) << "IAVBasesInfoProvider2 not available. Assuming full bases set";
    // On failure the bases count as full, so the update keeps to its usual wait.
    return false;
  }
  return type == product::BasesType::kReduced;
}

result_t AutoUpdate::IsScheduleNotAuto() const {
  cTaskSchedule schedule;
  const result_t result =
      qon::TraceFailedResult(Tracer(), kSource, 560, "GetProfileInfo",
                             ts_qon::TesselErrorToQonResult(ReadSchedule(Environment(), schedule)));
  if (!qon::QON_SUCCEEDED(result)) return result;
  // sOk means that the mode is automatic and sFalse that it is another one. IsIdleUpdateNeeded
  // reads the answer in this way.
  return schedule.mode == ScheduleMode::kAutomatic ? qon::sOk : qon::sFalse;
}

result_t AutoUpdate::IsIdleUpdateNeeded() {
  return Guard([&] {
    const result_t notAuto =
        qon::TraceFailedResult(Tracer(), kSource, 425, "isScheduleAuto", IsScheduleNotAuto());
    // A schedule that cannot be read is passed on as an error, apart from sFalse, which means that
    // no update is needed.
    if (!qon::QON_SUCCEEDED(notAuto)) return notAuto;
    if (notAuto == qon::sFalse) {
      QON_TRACE(Tracer(), 700) << "Idle update isn't needed: update schedule isn't automatic";
      return qon::sFalse;
    }
    const bool savesBattery =
        ReadProductSetting(Environment().Core(), &tessel::cProductSettings::SaveBattery);
    // Both must be true: on battery the update still goes ahead if the user has not chosen to save
    // it.
    if (savesBattery && IsWorkingOnBattery()) {
      QON_TRACE(Tracer(), 700) << "Idle update isn't needed: working on battery";
      return qon::sFalse;
    }
    return IsAutoUpdateTimeReached() ? qon::sOk : qon::sFalse;
  });
}

result_t AutoUpdate::RefreshAutoUpdateState() {
  QON_TRACE(Tracer(), 700) << "Refreshing auto-update state";
  cTaskSchedule schedule;
  const result_t result = ReadSchedule(Environment(), schedule);
  if (qon::QON_SUCCEEDED(result)) {
    ProductStateWriterGuard writer(m_productStates.Get());
    // Only the manual mode sets the item. A timetable of the user's own counts as automatic here,
    // though not in IsScheduleNotAuto.
    schedule.mode == ScheduleMode::kManual
        ? writer->AddItem(state_item::kUpdateNotAuto, NotifyIfNew)
        : writer->RemoveItem(state_item::kUpdateNotAuto);
  } else {
    QON_TRACE(Tracer(), 300) << "Can't get profile info for updater task";
  }
  // Set after a failure too, so that IsUpdateAuto does not read the profile at every call; the
  // returned failure is what the retried step goes by.
  m_isStateRefreshed = true;
  return result;
}

result_t AutoUpdate::IsUpdateAuto(bool& isAuto) {
  return Guard([&] {
    // A caller may ask before the delayed startup has set the item, and its absence would then be
    // taken for an automatic update.
    if (!m_isStateRefreshed) m_stateRefresh.Take();
    bool isNotAuto = false;
    m_productStates->IsItemPresent(state_item::kUpdateNotAuto, isNotAuto);
    isAuto = !isNotAuto;
  });
}

// Gives the period as it is used, capped at a week, which may be less than what is stored.
result_t AutoUpdate::GetSuccessPeriod(std::uint32_t& minutes) {
  minutes = ReadPeriod(m_successPeriod);
  return qon::sOk;
}

result_t AutoUpdate::GetFailPeriod(std::uint32_t& minutes) {
  minutes = ReadPeriod(m_failPeriod);
  return qon::sOk;
}

result_t AutoUpdate::SetReducedBasesHandling(bool on) {
  // Does not reschedule: the new value counts from the next time the update time is worked out.
  m_handlesReducedBases = on;
  return qon::sOk;
}

result_t AutoUpdate::NotifyUpdateAutoPeroid(std::uint32_t successMinutes,
                                            std::uint32_t failMinutes) {
  return Guard([&] {
    QON_TRACE(Tracer(), 700) << "NotifyUpdateAutoPeroid successPeriod: " << successMinutes
                             << " failurePeriod: " << failMinutes;
    // A zero in either place rejects both, as a period of zero would make the next update due
    // right after the last.
    if (successMinutes == 0 || failMinutes == 0) return;
    // Both are stored before the results are looked at, so the second is written whatever the
    // first one gives. A wish for 20000 minutes is stored as 10080.
    const result_t success = m_successPeriod.Set(std::min(successMinutes, kLongestPeriod));
    const result_t fail = m_failPeriod.Set(std::min(failMinutes, kLongestPeriod));
    // The schedule is left alone only if both answers are sFalse.
    if (success != qon::sFalse || fail != qon::sFalse) RescheduleAutoUpdate();
  });
}

}  // namespace bl
