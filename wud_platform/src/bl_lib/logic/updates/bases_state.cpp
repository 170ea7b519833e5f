#include "bases_state.h"

#include <algorithm>

#include "platform/tessel/messages.h"
#include "platform/tessel/task_manager.h"
#include "qon/datetime.h"
#include "wud_platform/bl/interfaces/product_state_items.h"
#include "wud_platform/bl/interfaces/scheduler.h"
#include "wud_platform/bl/logic_constructor.h"
#include "wud_platform/bl/product_sync_data.h"
#include "wud_platform/src/bl_lib/startup_helpers.h"

namespace bl {
namespace {

using product::BasesInfo;
using tessel::ScheduleMode;
using tessel::ScheduleType;

constexpr char kSource[] = "logic\\bases_state";
constexpr std::uint32_t kPeriodicCheck = 0x84A7B93B, kEndOfGracePeriod = 0x5569B7D5;
constexpr std::uint32_t kCheckPeriod = 7200, kFirstCheck = 300;  // seconds
using qon::in_file_time::kSecond;
using qon::in_seconds::kDay;
constexpr std::uint32_t kUnknownAge = 0xFFFFFFFF;
constexpr std::uint32_t kLatestOld = 14, kLatestVeryOld = 21;  // days, whatever the settings say

std::uint32_t GetAgeInDays(std::uint64_t date) {
  if (date == 0) return kUnknownAge;
  const qon::FileTime now = qon::GetCurrentUtcTime();
  return now <= date ? 0 : static_cast<std::uint32_t>((now - date) / (kDay * kSecond));
}

bool IsClockBehind(const BasesInfo& info) {
  return info.state & BasesInfo::kDateValid &&
         qon::GetCurrentUtcTime() + kDay * kSecond < info.basesTime;
}

std::uint32_t GetPeriod(const tessel::cTaskSchedule& schedule) {
  if (schedule.type == ScheduleType::kMinutes) return schedule.minutes * 60;
  if (schedule.type == ScheduleType::kHours) return schedule.hours * 3600;
  return kDay;
}

}  // namespace

const LogicConstructor kConstructor =
    Constructs<BasesState, IEula, IUpdateState, IAutoUpdate, IProductStates, IPersistentStorage,
               IBasesInfo, IBalloonQueue, IUpdaterControl>(0x1F5A5EDD);

BasesState::BasesState(LogicEnvironment& environment, qon::objptr_t<IEula> eula,
                       qon::objptr_t<IUpdateState> updateState,
                       qon::objptr_t<IAutoUpdate> autoUpdate,
                       qon::objptr_t<IProductStates> productStates,
                       const qon::objptr_t<IPersistentStorage>& storage,
                       qon::objptr_t<IBasesInfo> basesInfo, qon::objptr_t<IBalloonQueue> balloons,
                       qon::objptr_t<IUpdaterControl> updaterControl)
    : PipelinedLogic(environment, "BasesState"),
      m_eula(std::move(eula)),
      m_updateState(std::move(updateState)),
      m_autoUpdate(std::move(autoUpdate)),
      m_productStates(std::move(productStates)),
      m_basesInfo(std::move(basesInfo)),
      m_balloons(std::move(balloons)),
      m_updaterControl(std::move(updaterControl)),
      m_graceStart(storage, "BasesState", "ObsoleteBasesGraceStart") {
  Connect(Signals().OnStartupDelayed, &BasesState::OnStartupDelayed);
  Connect(Signals().OnScheduledEvent, &BasesState::OnScheduledEvent);
  Connect(Signals().OnTaskStateChanged, &BasesState::OnTaskStateChanged);
  Connect(Signals().OnProductStateChanged, &BasesState::OnProductStateChanged);
  SubscribeMessage(tessel::kSystemTimeClass, tessel::kSystemTimeChanged,
                   &BasesState::OnSystemTimeChanged);
}

result_t BasesState::FinalConstruct() {
  // The periodic check goes on without these events.
  qon::TraceFailedResult(Tracer(), kSource, 94, "bases events",
                         SubscribeEvents<IBasesInfoEventsSubscription>(this),
                         "Can't subscribe to IBasesInfoEventsSubscription");
  qon::TraceFailedResult(Tracer(), kSource, 130, "updater events",
                         SubscribeEvents<product::IUpdateProcessEventsSource>(this),
                         "Can't subscribe to updater::IUpdateProcessEventsSubscription");
  return qon::sOk;
}

// Comes again whenever the host asks for it.
void BasesState::OnStartupDelayed() {
  const auto scheduler = Environment().GetScheduler();
  if (!qon::QON_SUCCEEDED(scheduler->GetSchedule(kPeriodicCheck))) {
    scheduler->SetSimpleSchedule(kPeriodicCheck,
                                 {.period = kCheckPeriod, .delay = kFirstCheck, .name = "UpdAVS"});
  }
  QON_TRACE(Tracer(), 700) << "Startup: Start update bases state";
  UpdateBasesState();
  RestoreGracePeriodTimer();
}

result_t BasesState::OnUpdateFinished(std::uint32_t) {
  return Guard([&] {
    QON_TRACE(Tracer(), 700) << "Bases update finished";
    UpdateBasesStateAsync(/*isUpdateFinished=*/true);
  });
}

result_t BasesState::OnBasesInfoChanged(const BasesInfo&, product::BasesType,
                                        BasesInfoEventReason) {
  return Guard([&] { UpdateBasesStateAsync(); });
}

void BasesState::OnScheduledEvent(std::uint32_t id) {
  if (id != kPeriodicCheck && id != kEndOfGracePeriod) return;
  QON_TRACE(Tracer(), 700) << "Scheduled update state";
  UpdateBasesStateAsync();
}

void BasesState::OnTaskStateChanged(const tessel::cProfileBase& task) {
  if (!IsOrdinaryProfile(task)) return;
  if (task.state == tessel::kTaskFailed) {
    UpdateBasesStateAsync();
  } else if (task.state == tessel::kTaskCompleted &&
             task.name == tessel::profile::kRollbackUpdate) {
    UpdateBasesStateAsync(/*isUpdateFinished=*/true);
  }
}

void BasesState::OnProductStateChanged(const ProductStateChange& change) {
  const std::string_view item = state_item::kUpdateNotAuto;
  if (change.current.contains(item) == change.previous.contains(item)) return;
  QON_TRACE(Tracer(), 700) << "Update mode is changed";
  UpdateBasesStateAsync();
}

void BasesState::OnSystemTimeChanged() {
  QON_TRACE(Tracer(), 700) << "System time is changed";
  UpdateBasesStateAsync();
}

void BasesState::UpdateBasesStateAsync(bool isUpdateFinished) {
  QON_TRACE(Tracer(), 700) << "Updating bases state";
  PostTask([this, isUpdateFinished] { UpdateBasesState(isUpdateFinished); });
}

result_t BasesState::IsInGracePeriod(bool& grace) {
  if (!m_inGracePeriod.load()) {
    const result_t result =
        qon::TraceFailedResult(Tracer(), kSource, 102, "UpdateAvBasesState()", UpdateBasesState(),
                               "Can't update av bases state");
    if (!qon::QON_SUCCEEDED(result)) return result;
  }
  grace = m_inGracePeriod.load().value_or(false);
  return qon::sOk;
}

result_t BasesState::UpdateBasesState(bool isUpdateFinished) {
  return Guard([&] {
    const std::uint32_t judgement = ++m_judgements;
    BasesInfo info;
    product::BasesType type{};
    qon::RequireResult(Tracer(), kSource, 337, "GetBasesInfo", m_basesInfo->GetBasesInfo(info),
                       "Can't get AV bases info");
    qon::RequireResult(Tracer(), kSource, 340, "GetBasesType", m_basesInfo->GetBasesType(type),
                       "Can't get AV bases type");
    const bool isReduced = type == product::BasesType::kReduced;
    const Age age = JudgeAge(info);
    const bool grace = DecideGracePeriod(age.isOld || age.isVeryOld || isReduced, info);
    std::optional<ItemNotificationMode> corrupted;
    if (info.state & BasesInfo::kCorrupted) {
      corrupted = HandleCorruptedBases(isUpdateFinished);
    } else {
      m_isRepairStarted = false;
    }
    if (!PublishBasesState(judgement, age, isReduced, grace, corrupted)) return;
    if (isReduced && info.state & BasesInfo::kDateValid) HandleReducedBases(grace);
    QON_TRACE(Tracer(), 700) << "Finishing update bases state";
  });
}

BasesState::Age BasesState::JudgeAge(const BasesInfo& info) const {
  if (!(info.state & BasesInfo::kDateValid)) return {};
  const std::uint32_t days = GetAgeInDays(info.basesTime);
  QON_TRACE(Tracer(), 700) << "Bases are " << days << " days old";
  ProductSyncDataAccessor data(Environment().Core(), false);
  const tessel::cProductSettings& settings = data.GetData().GetStateData().Settings();
  return {days >= std::min(settings.BasesOldDays, kLatestOld),
          days >= std::min(settings.BasesVeryOldDays, kLatestVeryOld)};
}

// In one scope, so that nobody sees an item go that only comes back.
bool BasesState::PublishBasesState(std::uint32_t judgement, Age age, bool isReduced, bool grace,
                                   std::optional<ItemNotificationMode> corrupted) {
  using namespace state_item;
  ProductStateWriterGuard writer(m_productStates.Get());
  if (judgement < m_latestSpoken) return false;
  m_latestSpoken = judgement;
  NotifyGracePeriodChanged(grace);
  for (const std::string_view item :
       {kBasesVeryOldGrace, kBasesVeryOld, kBasesOldGrace, kBasesOld, kBasesCorrupted}) {
    writer->RemoveItem(item);
  }
  if (corrupted) writer->AddItem(kBasesCorrupted, *corrupted);
  if (!age.isOld && !age.isVeryOld) return true;
  if (grace) {
    writer->AddItem(age.isVeryOld ? kBasesVeryOldGrace : kBasesOldGrace, NotifyNone);
  } else {
    writer->AddItem(age.isVeryOld ? kBasesVeryOld : kBasesOld,
                    isReduced ? NotifyNone : NotifyIfNew);
  }
  return true;
}

// Who is told nothing believes that he is protected. Only a repair that has begun at once may still
// spare him the news.
ItemNotificationMode BasesState::HandleCorruptedBases(bool isUpdateFinished) {
  QON_TRACE(Tracer(), 700) << "Bases are corrupted";
  bool wasCorrupted = false;
  m_productStates->IsItemPresent(state_item::kBasesCorrupted, wasCorrupted);
  if (isUpdateFinished) {
    m_isRepairStarted = true;
    return wasCorrupted ? NotifyAlways : NotifyIfNew;
  }
  if (!m_isRepairStarted) TryRepair();
  return m_isRepairStarted && !wasCorrupted ? NotifyNone : NotifyIfNew;
}

void BasesState::TryRepair() {
  bool isAutomatic = false;
  const result_t known = m_autoUpdate->IsUpdateAuto(isAutomatic);
  qon::TraceFailedResult(Tracer(), kSource, 277, "m_autoUpdate->IsUpdateAuto(autoUpdate)", known);
  if (!qon::QON_SUCCEEDED(known) || !isAutomatic) return;
  const result_t started =
      qon::TraceFailedResult(Tracer(), kSource, 281, "StartUpdater()",
                             m_updaterControl->StartUpdater(UpdateStartLevel::kUser));
  m_isRepairStarted = qon::QON_SUCCEEDED(started);
}

void BasesState::HandleReducedBases(bool grace) {
  if (m_reducedBasesGrace.exchange(grace) != grace && !grace) {
    m_balloons->ShowBalloon(eNtfBasesReduced, qon::anyptr_t(BasesReducedBalloonInfo()));
  }
}

bool BasesState::DecideGracePeriod(bool isOutOfDate, const BasesInfo& info) {
  if (!isOutOfDate) {
    // Some machines start each day in the year 2000, when all databases look new.
    if (!IsClockBehind(info)) ClearGracePeriod();
    return false;
  }
  bool isAccepted = false;
  m_eula->IsAccepted(isAccepted);
  if (!isAccepted) {
    QON_TRACE(Tracer(), 700) << "Eula is not accepted, assume that we are in grace period";
    return true;
  }
  if (!IsGracePeriodAllowed()) {
    ClearGracePeriod();
    return false;
  }
  if (m_graceStart.Get() == 0) StartGracePeriod();
  return IsGracePeriodRunning();
}

bool BasesState::IsGracePeriodAllowed() const {
  if (m_updateState->IsLastUpdateFailed()) {
    QON_TRACE(Tracer(), 700) << "No grace period: last update failed";
    return false;
  }
  const auto schedule = GetUpdaterSchedule(467);
  if (!schedule) return false;
  if (schedule->mode == ScheduleMode::kTimetable || schedule->mode == ScheduleMode::kAutomatic) {
    return true;
  }
  QON_TRACE(Tracer(), 700) << "No grace period: updater not scheduled";
  return false;
}

std::optional<tessel::cTaskSchedule> BasesState::GetUpdaterSchedule(std::uint32_t line) const {
  tessel::cTaskSchedule schedule;
  const result_t result = Environment().GetTM().GetProfileInfo(tessel::profile::kUpdater, schedule);
  qon::TraceFailedResult(Tracer(), kSource, line, "GetProfileInfo", result,
                         "Can't get updater schedule");
  if (!qon::QON_SUCCEEDED(result)) return std::nullopt;
  return schedule;
}

std::uint32_t BasesState::GetGracePeriodLength() const {
  const auto schedule = GetUpdaterSchedule(515);
  if (!schedule) return 0;
  if (schedule->mode != ScheduleMode::kAutomatic) return std::min(2 * GetPeriod(*schedule), kDay);
  std::uint32_t minutes = 0;
  return qon::QON_SUCCEEDED(m_autoUpdate->GetSuccessPeriod(minutes)) ? 120 * minutes : 0;
}

bool BasesState::IsGracePeriodRunning() const {
  const auto start = m_graceStart.Get();
  const qon::FileTime now = qon::GetCurrentUtcTime();
  if (start == 0) return true;
  // A start that lies ahead is from before the clock was set back.
  return start <= now && now < start + GetGracePeriodLength() * kSecond;
}

void BasesState::StartGracePeriod() {
  QON_TRACE(Tracer(), 600) << "Grace period begins now";
  const qon::FileTime now = qon::GetCurrentUtcTime();
  m_graceStart.Set(now - now % kSecond);
  ScheduleEndOfGracePeriod(GetGracePeriodLength());
}

void BasesState::ClearGracePeriod() {
  m_graceStart.Set(0);
  QON_TRACE(Tracer(), 600) << "Clear grace period begins";
  Environment().GetScheduler()->DeleteSchedule(kEndOfGracePeriod);
}

void BasesState::ScheduleEndOfGracePeriod(std::uint32_t seconds) {
  Environment().GetScheduler()->SetSimpleSchedule(
      kEndOfGracePeriod, {.delay = seconds, .name = "BasesGracePeriod", .flag = true});
}

void BasesState::RestoreGracePeriodTimer() {
  if (!m_inGracePeriod.load().value_or(false)) return;
  const auto start = m_graceStart.Get();
  const std::uint64_t end = start + GetGracePeriodLength() * kSecond;
  const qon::FileTime now = qon::GetCurrentUtcTime();
  // Without an accepted agreement the grace does not depend on its start, which may be long ago.
  if (start == 0 || end <= now) return;
  ScheduleEndOfGracePeriod(static_cast<std::uint32_t>((end - now + kSecond - 1) / kSecond));
}

void BasesState::NotifyGracePeriodChanged(bool grace) {
  if (m_inGracePeriod.exchange(grace) == grace) return;
  PostTask([this, grace] { NotifySinks(&IBasesStateEvents::OnGracePeriodChanged, grace); });
}

}  // namespace bl
