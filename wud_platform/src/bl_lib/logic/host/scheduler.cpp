/*
 * Passes timed events between the product's components and the scheduler of the task manager.
 * Setting and deleting go through Fulfil(), which keeps a refused wish in m_refused and has
 * FulfilRefusedWishes() try it again later; until then GetSchedule() answers from that wish. For
 * each schedule m_clocks holds the clock by which it was set or first met, and FollowClock()
 * compares it with the present one to bring events forward. m_wishLock is taken before the
 * component's lock and held during calls to the scheduler, while the component's lock covers only
 * short accesses to the members.
 */
#include "scheduler.h"

#include "common/task_manager_service.h"
#include "platform/tessel/messages.h"
#include "platform/tessel/property.h"
#include "platform/tessel/records/schedule.h"
#include "platform/tessel/task_manager.h"
#include "platform/windows/clock.h"
#include "qon/datetime.h"
#include "qon/sync.h"
#include "qon/system.h"
#include "qon/tessel_result.h"
#include "qon/text.h"
#include "wud_platform/bl/bl_core.h"
#include "wud_platform/bl/logic_constructor.h"
#include "wud_platform/src/bl_lib/startup_helpers.h"

namespace bl {
namespace {

constexpr const char* kSource = "logic\\scheduler";
constexpr std::int64_t kSecond = qon::in_file_time::kSecond;
// A clock that was set back by no more than this moves nothing.
constexpr std::int64_t kSmallCorrection = 60 * kSecond;
constexpr std::int64_t kHour = qon::in_file_time::kHour;

// What the time of day is ahead of the ticks. It changes only when somebody sets the clock.
std::int64_t GetClock() {
  // Ticks are milliseconds and file time counts 100 ns, so a tick is worth 10,000. Setting the
  // clock back by an hour lowers the result by kHour, however much time has passed.
  return static_cast<std::int64_t>(qon::GetCurrentUtcTime() -
                                   windows::GetTickCount64() * (kSecond / 1000));
}

// 0 for a single run.
std::int64_t GetPeriod(const tessel::cSimpleSchedule& schedule) {
  // The period is in seconds: 3600 with 2 minutes makes 3720 seconds, in units of file time. The
  // 64-bit 60 keeps the product from overflowing.
  return schedule.once ? 0 : (schedule.period + std::int64_t{60} * schedule.minutes) * kSecond;
}

qon::objptr_t<qon::ISchedulingSupport> GetSupport(qon::IServiceLocator* locator) {
  qon::objptr_t<qon::ISchedulingSupport> support;
  const result_t result = qon::GetInterface(locator, support);
  // Thrown from the constructor's initializers, so no Scheduler comes into being without this
  // service.
  if (!qon::QON_SUCCEEDED(result)) throw qon::ResultCodeException(kSource, 32, result);
  return support;
}

}  // namespace

const LogicConstructor kConstructor = Constructs<Scheduler>(0x96227971, Inside<IScheduler>());

Scheduler::Scheduler(LogicEnvironment& environment)
    : Logic(environment, "scheduler"), m_support(GetSupport(environment.GetServiceLocator())) {
  Connect(Signals().OnStartup, &Scheduler::OnStartup);
  Connect(Signals().OnStop, &Scheduler::OnStop);
  SubscribeMessages(tessel::kScheduleClass, MessageTarget::kRoot,
                    [this](const tessel::Message& message) { return OnSchedulerMessage(message); });
  SubscribeMessage(tessel::kSystemTimeClass, tessel::kSystemTimeChanged,
                   &Scheduler::OnSystemTimeChanged);
}

void Scheduler::OnStartup(bool) { RetryUntilDone(&Scheduler::Start); }

result_t Scheduler::Start() {
  // A copy is used because OnStop() may take the member at the same time.
  const auto support = qon::CopyUnder(Lock(), m_support);
  if (!support) return qon::sFalse;  // the product has stopped
  const result_t result = support->Start();
  if (!qon::QON_SUCCEEDED(result)) throw qon::ResultCodeException(kSource, 51, result);
  // This also fetches the service into m_scheduler, where later calls find it.
  qon::RequireCheck(Tracer(), kSource, 52, "!!GetScheduler()", bool(GetTesselScheduler()));
  return qon::sOk;
}

void Scheduler::OnStop() {
  // First no more messages are to arrive, then the scheduler is let go, and the support stops
  // last.
  if (const auto core = Environment().Core()) {
    const std::uint32_t messages[] = {tessel::kScheduleClass};
    g_root.load()->UnregisterObject(core->TaskManager(), messages, core.get());
  }
  qon::TakeUnder(Lock(), m_scheduler);
  // Taking the pointer out makes a second stop do nothing, and lets a Start() that is tried later
  // see that the product has stopped.
  if (const auto support = qon::TakeUnder(Lock(), m_support)) support->Stop();
}

result_t Scheduler::OnSchedulerMessage(const tessel::Message& message) {
  // An event that comes during the stop is dropped, yet answered as handled.
  if (!IsStopping()) Signals().OnScheduledEvent(message.messageId);
  return qon::sOk;
}

// Who sets a schedule means a while from now. After a clock that was ahead is set right, it would
// not be over for as long as the clock was ahead.
void Scheduler::OnSystemTimeChanged() { RetryUntilDone(&Scheduler::FollowClock); }

result_t Scheduler::FollowClock() {
  std::scoped_lock wishing(m_wishLock);
  // A copy, because BringForward() gets to SetSchedule(), which writes to m_clocks.
  const auto clocks = qon::CopyUnder(Lock(), m_clocks);
  const std::int64_t now = GetClock();
  result_t result = qon::sOk;
  for (const auto& [id, clock] : clocks) {
    // The difference is positive if the clock has been set back since: a schedule set while it was
    // a day ahead yields a day. A clock set forward gives a negative value and changes nothing.
    if (clock - now <= kSmallCorrection) continue;
    const result_t followed = BringForward(id, clock - now);
    // A schedule that no longer exists is no failure. Any other failure is returned for the sake
    // of a retry, but the remaining schedules still get their turn.
    if (!qon::QON_SUCCEEDED(followed) && followed != qon::eNotFound) result = followed;
  }
  return result;
}

result_t Scheduler::BringForward(std::uint32_t id, std::int64_t lead) {
  const qon::FileTime now = qon::GetCurrentUtcTime();
  tessel::cSimpleSchedule simple;
  tessel::cTaskSchedule task;
  // The kind of the schedule is not known here, so the simple record is tried first and the task
  // record after it.
  if (qon::QON_SUCCEEDED(GetSchedule(id, simple))) {
    const qon::FileTime first = qon::datetime::RebaseTime({simple.firstRunTime});
    // What is due already needs no move.
    if (first <= now) return qon::sFalse;
    const qon::FileTime meant = first - lead;
    // Due in two hours with a lead of three would mean an hour ago. An hourly event then starts an
    // hour from now, and a single one, whose period is 0, at once.
    simple.firstRunTime =
        qon::FileTimeToDatetime(meant > now ? meant : now + GetPeriod(simple)).value;
    return SetSchedule(id, simple, nullptr);
  }
  const result_t found = GetSchedule(id, task);
  if (!qon::QON_SUCCEEDED(found)) return found;
  if (ToFileTime(task.firstRun, 0) <= now) return qon::sFalse;
  // This time counts seconds: a lead of one hour takes off 3600.
  task.firstRun -= lead / kSecond;
  return SetSchedule(id, task, nullptr);
}

// The clock may have been set right while the product was off. What is repeated begins about a
// period after it was set.
void Scheduler::CheckEarlierSchedule(std::uint32_t id) {
  std::scoped_lock wishing(m_wishLock);
  tessel::cSimpleSchedule simple;
  // GetSchedule() has already entered the id in m_clocks when it calls this method, so this call
  // does not lead back here.
  if (!qon::QON_SUCCEEDED(GetSchedule(id, simple))) return;
  const std::int64_t period = GetPeriod(simple);
  const auto wait = static_cast<std::int64_t>(qon::datetime::RebaseTime({simple.firstRunTime}) -
                                              qon::GetCurrentUtcTime());
  // An hourly event may wait up to two hours. If it waits ten years, the whole wait is the lead,
  // which gives the present moment, and BringForward() makes that one period from now. For a
  // single run nothing tells a wrong wait from a wanted one.
  if (period != 0 && wait > period + kHour) BringForward(id, wait);
}

// Goes back to the task manager when the last call that uses it is done.
Scheduler::Service Scheduler::GetTesselScheduler() {
  if (auto known = qon::CopyUnder(Lock(), m_scheduler)) return known;
  // Fetched without the lock. Two threads may both get here; the first service stored stays in the
  // member, and each caller uses its own.
  TaskManagerService service;
  GetTaskManagerService(Environment(), tessel::task_service::kScheduler, service);
  const auto scheduler = std::static_pointer_cast<tessel::IScheduler>(service);
  qon::TraceFailedCheck(Tracer(), kSource, 90, "!!m_scheduler", bool(scheduler),
                        "Failed to get tessel scheduler");
  std::scoped_lock lock(Lock());
  if (!m_scheduler) m_scheduler = scheduler;
  return scheduler;
}

template <class Call>
result_t Scheduler::CallScheduler(Call call) {
  return TryThreeTimes([&] {
    // The service is asked for anew in each attempt, and the local pointer keeps it during the
    // call even if OnStop() clears the member.
    const Service scheduler = GetTesselScheduler();
    const bool isReady =
        qon::TraceFailedCheck(Tracer(), kSource, 103, "!!GetScheduler()", bool(scheduler));
    return isReady ? call(*scheduler) : qon::eNotReady;
  });
}

std::uint32_t Scheduler::MakeScheduleId(const char* name) {
  const std::string_view text(name);
  // A CRC-32 of the characters without the final zero, so a name gives the same id in every run
  // and an empty name gives 0. Different names can share an id.
  return qon::Crc32Update({reinterpret_cast<const std::uint8_t*>(text.data()), text.size()}, 0);
}

result_t Scheduler::GetSchedule(std::uint32_t id, qon::RecordRef schedule) {
  bool isNew = false;
  {
    std::scoped_lock lock(Lock());
    // Only the first meeting with an id counts; the clock of a schedule that is already known must
    // stay, or FollowClock() would see no difference.
    isNew = m_clocks.emplace(id, GetClock()).second;
  }
  if (isNew) CheckEarlierSchedule(id);
  // A wish that waits is newer than what the scheduler has. A waiting deletion reads as not found,
  // and an empty record just asks whether the event exists. BringForward() relies on the error for
  // another type.
  if (const auto wish = GetRefusedWish(id)) {
    if (!wish->schedule) return qon::eNotFound;
    if (!schedule) return qon::sOk;
    if (schedule.Type() != wish->schedule.Type()) return qon::eInvalidType;
    schedule.Type()->assign(schedule.Value(), wish->schedule.Value());
    return qon::sOk;
  }
  return CallScheduler([&](tessel::IScheduler& scheduler) {
    return ts_qon::TesselErrorToQonResult(
        scheduler.GetSchedule(tessel::kScheduleClass, id, schedule));
  });
}

result_t Scheduler::SetSimpleSchedule(std::uint32_t id, const SimpleSchedule& simple) {
  return TryThreeTimes([&] {
    tessel::cSimpleSchedule schedule;
    schedule.name = qon::string_cast<std::u16string>(simple.name);
    schedule.period = simple.period;
    schedule.flag = simple.flag;
    schedule.value = simple.value;
    // Worked out in each attempt, so the delay counts from the attempt that succeeds.
    schedule.firstRunTime =
        qon::FileTimeToDatetime(qon::GetCurrentUtcTime() + simple.delay * kSecond).value;
    return SetSchedule(id, schedule, nullptr);
  });
}

result_t Scheduler::SetSchedule(std::uint32_t id, qon::RecordRef schedule, const char* name) {
  return TryThreeTimes([&] {
    if (!qon::TraceFailedCheck(Tracer(), kSource, 148, "!IsStopping()", !IsStopping())) {
      return qon::sFalse;
    }
    if (!schedule) return qon::eInvalidArgument;
    {
      std::scoped_lock lock(Lock());
      // The first run was reckoned by the present clock, so this replaces an older entry.
      m_clocks[id] = GetClock();
    }
    // The wish may outlive the caller's record and so needs a copy. A refusal is not reported: the
    // wish is kept, and the caller gets sOk.
    Fulfil(id, {schedule.Copy(), name ? name : ""});
    return qon::sOk;
  });
}

result_t Scheduler::DeleteSchedule(std::uint32_t id) {
  // Other failures count as success, because the deletion is kept and tried again.
  return Fulfil(id, {}) == qon::eNotFound ? qon::eNotFound : qon::sOk;
}

// Answers what the scheduler does. A wish that it refuses is kept in place of an earlier one.
result_t Scheduler::Fulfil(std::uint32_t id, const Wish& wish) {
  std::scoped_lock wishing(m_wishLock);
  const result_t result = TellScheduler(id, wish);
  const bool isRefused = IsRefused(wish, result);
  {
    std::scoped_lock lock(Lock());
    // The earlier wish goes in any case: if the new one was taken, a retry of the old one would
    // undo it.
    m_refused.erase(id);
    if (isRefused) m_refused.emplace(id, wish);
  }
  if (isRefused) m_fulfilRefused.TakeLater();
  return result;
}

// An event that is to be deleted may be gone already.
bool Scheduler::IsRefused(const Wish& wish, result_t result) {
  return !qon::QON_SUCCEEDED(result) && (wish.schedule || result != qon::eNotFound);
}

result_t Scheduler::TellScheduler(std::uint32_t id, const Wish& wish) {
  return CallScheduler([&](tessel::IScheduler& scheduler) {
    return ts_qon::TesselErrorToQonResult(
        wish.schedule ? scheduler.SetSchedule(tessel::kScheduleClass, id, wish.schedule,
                                              qon::string_cast<std::u16string>(wish.name))
                      : scheduler.DeleteSchedule(tessel::kScheduleClass, id));
  });
}

std::optional<Scheduler::Wish> Scheduler::GetRefusedWish(std::uint32_t id) {
  std::scoped_lock lock(Lock());
  const auto found = m_refused.find(id);
  return found == m_refused.end() ? std::nullopt : std::optional(found->second);
}

result_t Scheduler::FulfilRefusedWishes() {
  std::scoped_lock wishing(m_wishLock);
  // With m_wishLock held, no newer wish can replace one of these before it is erased below. The
  // copy allows erasing during the loop.
  const auto refused = qon::CopyUnder(Lock(), m_refused);
  result_t result = qon::sOk;
  for (const auto& [id, wish] : refused) {
    const result_t told = TellScheduler(id, wish);
    if (IsRefused(wish, told)) {
      // What is refused again stays, and its result asks for another retry.
      result = told;
      continue;
    }
    std::scoped_lock lock(Lock());
    m_refused.erase(id);
  }
  return result;
}

// Repeated, as nothing that is scheduled runs while the scheduler is off.
result_t Scheduler::EnableScheduler(bool enable) {
  // The value is stored and read again in each attempt, so a late retry applies the last wish and
  // not the one that started it.
  m_isEnabled = enable;
  return RetryUntilDone(&Scheduler::SwitchScheduler);
}

result_t Scheduler::SwitchScheduler() {
  std::scoped_lock wishing(m_wishLock);
  return CallScheduler([&](tessel::IScheduler& scheduler) {
    return ts_qon::TesselErrorToQonResult(
        tessel::SetValue(scheduler, tessel::IScheduler::kEnabled, std::uint32_t{m_isEnabled}));
  });
}

std::uint32_t Scheduler::GetCheckInterval() {
  // Remains 0 if the scheduler cannot be reached.
  std::uint32_t interval = 0;
  CallScheduler([&](tessel::IScheduler& scheduler) {
    return tessel::GetValue(scheduler, tessel::IScheduler::kCheckInterval, interval);
  });
  return interval;
}

result_t Scheduler::SetCheckInterval(std::uint32_t milliseconds) {
  // Stored first, for a retry reads it from here.
  m_checkInterval = milliseconds;
  return RetryUntilDone(&Scheduler::TellCheckInterval);
}

result_t Scheduler::TellCheckInterval() {
  std::scoped_lock wishing(m_wishLock);
  return CallScheduler([&](tessel::IScheduler& scheduler) {
    return tessel::SetValue(scheduler, tessel::IScheduler::kCheckInterval, m_checkInterval.load());
  });
}

}  // namespace bl
