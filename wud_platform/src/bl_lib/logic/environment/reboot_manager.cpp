/*
 * Two kinds of restart are requested here, and each is held back until its moment. An operating
 * system reboot is kept in persistent storage with the count of reboots at that time; when it is
 * due it becomes a product state that the user sees. A service restart is a flag in memory and a
 * schedule, and TryRebootService turns it into a question once no updater runs and the user may be
 * disturbed. OnObjectInitDone compares the stored requests with the kind of start and the reboot
 * count, then either forgets them or shows them again.
 */
#include "reboot_manager.h"

#include "common/schedule_at.h"
#include "platform/qon/host_control.h"
#include "platform/tessel/messages.h"
#include "platform/tessel/records/requests.h"
#include "platform/tessel/records/statistics.h"
#include "platform/tessel/task_manager.h"
#include "wud_platform/bl/interfaces/product_state_items.h"
#include "wud_platform/bl/interfaces/scheduler.h"
#include "wud_platform/bl/logic_constructor.h"
#include "wud_platform/bl/product_sync_data.h"

namespace bl {
namespace {

// Greater than any real time, so the first request passes the comparison in StoreEarliestRequest.
constexpr std::uint64_t kNoTime = ~std::uint64_t{0};
// Smaller than any real time: later requests cannot replace it, and at the next start
// SetOsRebootTime finds it due even if the clock was set back.
constexpr std::uint64_t kDue = 0;  // whatever the clock says later
constexpr std::uint32_t kNoCount = ~std::uint32_t{0};
constexpr std::uint32_t kServiceRestartSchedule = 0x7E2954AD;
constexpr std::uint32_t kOsRebootSchedule = 0x67F01BAA;

// Whoever answers knows the task by the first of its texts.
tessel::cServiceRestartQuestion MakeQuestion() {
  tessel::cServiceRestartQuestion question;
  question.m_sTaskType = u"Product";
  return question;
}

// Two increments at once both count.
std::uint32_t Increment(const StoredValue<std::uint32_t>& counter) {
  PersistentLockGuard lock(counter);
  // Read and written under one lock, or two callers could both read 4 and both store 5.
  const std::uint32_t count = counter.Get() + 1;
  counter.Set(count);
  return count;
}

}  // namespace

const LogicConstructor kConstructor = Constructs<RebootManager, IPersistentStorage, IProductStates,
                                                 Optional<product::IUserNotification>>(
    0xA128D98C, Inside<IRebootManager, IRebootCounters>());

// The names are the keys under which the next process finds the values, so a changed name loses
// what was stored.
RebootManager::RebootManager(LogicEnvironment& environment,
                             const qon::objptr_t<IPersistentStorage>& storage,
                             qon::objptr_t<IProductStates> productStates,
                             qon::objptr_t<product::IUserNotification> userNotification)
    : Logic(environment, "RebootManager"),
      m_rebootRequest(storage, "", "RebootRequestSchedule", kNoTime),
      m_needReboot(storage, "", "NeedReboot"),
      m_rebootsBeforeRequest(storage, "", "RebootsBeforeRequest", kNoCount),
      m_rebootsBeforeThreats(storage, "", "RebootsBeforeThreats", kNoCount),
      m_rebootsSinceInstall(storage, "", "RebootsSinceInstall"),
      m_rebootsInUserMode(storage, "", "RebootsInUserMode"),
      m_firstStartInUserMode(storage, "", "FirstStartInUserMode", kNoTime),
      m_productStates(std::move(productStates)),
      m_userNotification(std::move(userNotification)) {
  Connect(Signals().OnObjectInitDone, &RebootManager::OnObjectInitDone);
  Connect(Signals().OnProductStateChanged, &RebootManager::OnProductStateChanged);
  Connect(Signals().OnScheduledEvent, &RebootManager::OnScheduledEvent);
  Connect(Signals().CollectStatistics, &RebootManager::OnCollectStatistics);
  Connect(Signals().OnUpdaterTaskFinished, &RebootManager::OnUpdaterTaskFinished);
}

// A failure here would end the start of the product, and with it protection: it is only traced.
result_t RebootManager::OnObjectInitDone() {
  const StartKind startKind = GetStartKind();
  // Each check has its own guard, so that a failure in one does not skip the others.
  Guard([&] { CheckRebootMark(startKind); });
  Guard([&] { CheckRebootRequest(startKind); });
  Guard([&] { CheckThreatsReboot(startKind); });
  return qon::sOk;
}

void RebootManager::CheckRebootMark(StartKind startKind) {
  if (!m_needReboot.Get()) return;
  // The first start since the installation is reported as such even if the machine was rebooted in
  // between, so the count decides: 1 clears the mark, 0 leaves it.
  const bool wasRebooted =
      startKind == StartKind::kAfterReboot ||
      (startKind == StartKind::kFirstSinceInstall && GetRebootsSinceInstall() != 0);
  if (wasRebooted) {
    QON_TRACE(Tracer(), 600) << "Reboot mark is set, resetting reboot mark";
    m_needReboot.Set(false);
  } else {
    QON_TRACE(Tracer(), 600) << "Reboot mark is set, product still needs reboot";
    SetProductState(state_item::kUpdateNeedReboot);
  }
}

// The schedule goes with the request: it would ask for a reboot that has just happened.
void RebootManager::CheckRebootRequest(StartKind startKind) {
  const auto time = m_rebootRequest.Get();
  if (time == kNoTime) return;
  // A start of any other kind drops the request, and so does an ordinary one when the count has
  // moved on.
  if (startKind == StartKind::kOrdinary &&
      !WasRebootedSince(m_rebootsBeforeRequest.Get(), startKind)) {
    // Goes in with the stored time itself, which equals the present request and is therefore
    // accepted; it is then shown or scheduled again.
    SetOsRebootTime(time);
  } else {
    m_rebootRequest.Set(kNoTime);
    Environment().GetScheduler()->DeleteSchedule(kOsRebootSchedule);
  }
}

void RebootManager::CheckThreatsReboot(StartKind startKind) {
  if (m_rebootsBeforeThreats.Get() == kNoCount) return;
  // Stored at 3, a count of 4 means that the reboot has happened and the wait is over; at 3 the
  // item is shown again.
  if (WasRebootedSince(m_rebootsBeforeThreats.Get(), startKind)) {
    m_rebootsBeforeThreats.Set(kNoCount);
  } else {
    SetProductState(state_item::kThreatsNeedReboot);
  }
}

// The first start after the restart may have ended before it came this far: the count tells.
bool RebootManager::WasRebootedSince(std::uint32_t reboots, StartKind startKind) {
  // Any difference counts, not just a higher number, so a count that was set anew also passes for
  // a reboot. An unknown count proves nothing, and the kind of start decides alone.
  return startKind == StartKind::kAfterReboot ||
         (reboots != kNoCount && reboots != GetRebootsSinceInstall());
}

void RebootManager::OnProductStateChanged(const ProductStateChange& change) {
  const auto isNeeded = [](const ProductStateItems& items) {
    return items.contains(state_item::kThreatsNeedReboot);
  };
  // Only the step from not needed to needed stores the count. Later changes must not move it, or a
  // reboot already counted would be missed. When the item goes, the count stays, so the next start
  // can still find it.
  if (!isNeeded(change.current) || isNeeded(change.previous)) return;
  m_rebootsBeforeThreats.Set(GetRebootsSinceInstall());
}

void RebootManager::OnScheduledEvent(std::uint32_t id) {
  if (id == kOsRebootSchedule) NeedRebootAfterUpdate();
  // Handed to another thread, because the scheduler must go on while the restart is being
  // arranged.
  if (id == kServiceRestartSchedule) FireAsync([this] { TryRebootService(); });
}

void RebootManager::OnCollectStatistics(qon::RecordRef statistics) {
  auto* counters = statistics.As<tessel::cBLBaseStatistics>();
  if (!counters) return;
  counters->rebootsSinceInstall = GetRebootsSinceInstall();
  counters->rebootsInUserMode = GetRebootsInUserMode();
}

void RebootManager::OnUpdaterTaskFinished() {
  if (m_isServiceRestartRequested) FireAsync([this] { TryRebootService(); });
}

// Once the time has come, the scheduler fires every minute until the restart gets through.
result_t RebootManager::SetServiceRestartTime(std::uint64_t time) {
  return Guard([&] {
    QON_TRACE(Tracer(), 700) << "Set service restart time: " << qon::datetime_t{time};
    // Set even when a schedule exists: that one keeps its time, and the flag makes its next run,
    // or the end of an update, lead to a question.
    m_isServiceRestartRequested = true;
    if (IsServiceRestartScheduled()) return;
    Environment().GetScheduler()->SetSchedule(kServiceRestartSchedule,
                                              ScheduleAt(time, tessel::ScheduleType::kMinutes),
                                              "BL service reboot");
  });
}

bool RebootManager::IsServiceRestartScheduled() {
  return qon::QON_SUCCEEDED(
      Guard([&] { return Environment().GetScheduler()->GetSchedule(kServiceRestartSchedule); }));
}

// Of several requests the earliest wins, also when it has come due long ago.
result_t RebootManager::SetOsRebootTime(std::uint64_t time) {
  return Guard([&] {
    QON_TRACE(Tracer(), 700) << "Set OS reboot time: " << qon::datetime_t{time};
    if (!StoreEarliestRequest(time)) return;
    // A time equal to now is due, and no schedule is made for it.
    if (time <= qon::GetCurrentUtcTime()) return NeedRebootAfterUpdate();
    const auto scheduler = Environment().GetScheduler();
    const tessel::cTaskSchedule requested = ScheduleAt(time);
    tessel::cTaskSchedule present;
    const bool isScheduled = qon::QON_SUCCEEDED(scheduler->GetSchedule(kOsRebootSchedule, present));
    // At a restart of the product the schedule may still be there with the same time; it is left
    // as it is. After requests for 20 and then 10 minutes, the later one is replaced.
    if (isScheduled && present.firstRun <= requested.firstRun) return;
    scheduler->SetSchedule(kOsRebootSchedule, requested, "OS Reboot");
    QON_TRACE(Tracer(), 700) << "Reboot request is scheduled";
  });
}

// False when an earlier one stands.
bool RebootManager::StoreEarliestRequest(std::uint64_t time) {
  PersistentLockGuard lock(m_rebootRequest);
  // An equal time passes, which CheckRebootRequest relies on when it hands in the stored one.
  if (m_rebootRequest.Get() < time) return false;
  // Written before the time: if the process ends in between, a count without a request does no
  // harm, while a request with an old count would look like one whose reboot has happened.
  m_rebootsBeforeRequest.Set(GetRebootsSinceInstall());
  m_rebootRequest.Set(time);
  return true;
}

result_t RebootManager::RestartGui() {
  return Environment().SendMessage(tessel::kGuiProcessClass, tessel::kRestartGui);
}

bool RebootManager::IsOsRebootRequested() { return m_rebootRequest.Get() != kNoTime; }

void RebootManager::NeedRebootAfterUpdate() {
  QON_TRACE(Tracer(), 700) << "Need reboot after update";
  // Stored before the state is set, so that the next start shows the reboot again if this process
  // ends here.
  m_rebootRequest.Set(kDue);
  Environment().GetScheduler()->DeleteSchedule(kOsRebootSchedule);
  SetProductState(state_item::kUpdateNeedReboot);
}

void RebootManager::TryRebootService() {
  QON_TRACE(Tracer(), 700) << "TryRebootService";
  // Both early returns leave flag and schedule alone, so the next run or the end of an update
  // tries again.
  if (ProductSyncDataAccessor(Environment().Core(), false).GetData().isUpdaterRunning) {
    QON_TRACE(Tracer(), 700) << "Updater in progress";
    return;
  }
  if (!MayDisturbUser()) {
    QON_TRACE(Tracer(), 700) << "Skip user notification";
    return;
  }
  // Deleted before the flag is taken. The other way round, a request in between would set the
  // flag, see the old schedule and add none, and then lose that one too. In this order a surplus
  // schedule at worst fires once, finds no flag and goes.
  Environment().GetScheduler()->DeleteSchedule(kServiceRestartSchedule);
  if (!m_isServiceRestartRequested.exchange(false)) {
    QON_TRACE(Tracer(), 700) << "No restart required";
    return;
  }
  // The user may leave the question open for weeks, while others are there who read of it. What he
  // says holds for each update that has wanted a restart meanwhile.
  SetProductState(state_item::kProductNeedRestart);
  // Does not wait for the answer; RestartService runs when it is the user's turn.
  m_question.Ask(MakeTrackedHandler(&RebootManager::RestartService));
}

bool RebootManager::MayDisturbUser() const {
  if (!m_userNotification) return true;
  tessel::cServiceRestartQuestion question = MakeQuestion();
  // Stays 0, which means no, if the call fails without an answer.
  std::uint32_t answer = 0;
  m_userNotification->MayDisturb(answer, 0, question);
  return answer == 1 || answer == 2;
}

void RebootManager::RestartService() {
  // A refusal leaves the state item in place, and so does a restart that fails below; the next
  // request asks again.
  if (!DoesUserAgree()) return;
  const auto control = qon::TryGetInterface<qon::IProductRestartControl>(GetServiceLocator());
  if (!control || !qon::QON_SUCCEEDED(control->RestartProduct())) return;
  ProductStateWriterGuard(m_productStates.Get())->RemoveItem(state_item::kProductNeedRestart);
}

bool RebootManager::DoesUserAgree() const {
  tessel::cServiceRestartQuestion question = MakeQuestion();
  // The answer comes back in the record, not as the result of the call.
  Environment().GetTM().AskAction(0, tessel::kAskServiceRestart, question);
  return question.answer != 0;
}

void RebootManager::SetProductState(std::string_view item) {
  ProductStateWriterGuard(m_productStates.Get())->AddItem(item, NotifyIfNew);
}

std::uint32_t RebootManager::GetRebootsSinceInstall() { return m_rebootsSinceInstall.Get(); }
result_t RebootManager::SetRebootsSinceInstall(std::uint32_t count) {
  return m_rebootsSinceInstall.Set(count);
}
std::uint32_t RebootManager::IncrementRebootsSinceInstall() {
  return Increment(m_rebootsSinceInstall);
}

std::uint32_t RebootManager::GetRebootsInUserMode() { return m_rebootsInUserMode.Get(); }
result_t RebootManager::SetRebootsInUserMode(std::uint32_t count) {
  return m_rebootsInUserMode.Set(count);
}
std::uint32_t RebootManager::IncrementRebootsInUserMode() { return Increment(m_rebootsInUserMode); }

// All bits are set until a time has been stored.
std::uint64_t RebootManager::GetFirstStartInUserMode() { return m_firstStartInUserMode.Get(); }
result_t RebootManager::SetFirstStartInUserMode(std::uint64_t time) {
  return m_firstStartInUserMode.Set(time);
}

}  // namespace bl
