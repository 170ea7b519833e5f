#include "platform/tessel/timetable.h"

#include <algorithm>

#include "platform/tessel/records/schedule.h"
#include "platform/windows/calendar.h"
#include "platform/windows/clock.h"
#include "qon/datetime.h"

namespace tessel {
namespace {

using qon::in_file_time::kSecond;
constexpr std::uint64_t kUnixEpoch = 11644473600 * kSecond;

// Local time ahead of UTC is behind it by a negative bias.
std::int64_t LocalBias() {
  windows::TimeZoneInformation zone;
  const windows::TimeZoneId now = windows::GetTimeZoneInformation(zone);
  const std::int64_t bias =
      zone.bias + (now == windows::TIME_ZONE_ID_DAYLIGHT ? zone.daylightBias : zone.standardBias);
  return bias * 60;
}

std::uint64_t FromUnixSeconds(std::uint64_t seconds, bool isLocalTime) {
  return kUnixEpoch + (seconds + (isLocalTime ? LocalBias() : 0)) * kSecond;
}

// The framework's own times count units of 10 nanoseconds since year 1.
std::uint64_t FromFrameworkTime(std::uint64_t time) {
  constexpr std::uint64_t kFrameworkUnixEpoch = 0x563AFF9BAD170000;
  return time == 0 ? 0 : kUnixEpoch + (time - kFrameworkUnixEpoch) / 10;
}

std::uint64_t PeriodOf(const cTaskSchedule& schedule) {
  switch (schedule.type) {
    case ScheduleType::kMinutes:
      return schedule.minutes * 60 * kSecond;
    case ScheduleType::kHours:
      return schedule.hours * 3600 * kSecond;
    case ScheduleType::kOnce:
      return 0;
    default:
      return std::max<std::uint64_t>(schedule.days, 1) * 86400 * kSecond;
  }
}

Timetable WithoutPast(Timetable times, std::uint64_t now, bool runMissed) {
  if (times.first >= now || runMissed) return times;
  if (times.period == 0) return {};
  times.first += (now - times.first + times.period - 1) / times.period * times.period;
  return times;
}

}  // namespace

Timetable MakeTimetable(qon::RecordRef schedule, std::uint64_t now, bool isLocalTime) {
  if (const auto* task = schedule.As<cTaskSchedule>()) {
    const std::uint64_t period = PeriodOf(*task);
    if (task->firstRun == 0) return {period ? now + period : now, period, 0};
    return WithoutPast({FromUnixSeconds(task->firstRun, isLocalTime), period}, now,
                       task->runMissed != 0);
  }
  if (const auto* simple = schedule.As<cSimpleSchedule>()) {
    const std::uint64_t period = (simple->period + 60ull * simple->minutes) * kSecond;
    const std::uint64_t start = FromFrameworkTime(simple->firstRunTime);
    return {std::max(start, now), simple->once ? 0 : period, start};
  }
  return {};
}

Alarms::Alarms()
    : m_clockUser(windows::AddClockUser({[this] { return GetNextTick(); }, [this] { RunDue(); }})) {
}

Alarms::~Alarms() {
  windows::RemoveClockUser(m_clockUser);
  {
    std::scoped_lock lock(m_lock);
    m_ending = true;
  }
  m_changed.notify_all();
  if (m_thread.joinable()) m_thread.join();
}

void Alarms::Resume(const std::string& key, Timetable times, std::uint64_t due, Action action) {
  const bool byItself = !windows::IsClockStopped();
  std::scoped_lock lock(m_lock);
  m_alarms[key] = {times, due, std::move(action)};
  if (byItself && !m_thread.joinable()) m_thread = std::thread([this] { RunByItself(); });
}

void Alarms::Remove(const std::string& key) {
  std::scoped_lock lock(m_lock);
  m_alarms.erase(key);
}

std::uint64_t Alarms::GetDue(const std::string& key) const {
  std::scoped_lock lock(m_lock);
  const auto found = m_alarms.find(key);
  return found == m_alarms.end() ? Timetable::kNever : found->second.due;
}

void Alarms::Enable(bool on) {
  std::scoped_lock lock(m_lock);
  m_enabled = on;
}
bool Alarms::IsEnabled() const {
  std::scoped_lock lock(m_lock);
  return m_enabled;
}
void Alarms::SetInterval(std::uint32_t interval) {
  {
    std::scoped_lock lock(m_lock);
    m_interval = interval == 0 ? kDefaultInterval : interval;
  }
  m_changed.notify_all();
}
std::uint32_t Alarms::Interval() const {
  std::scoped_lock lock(m_lock);
  return m_interval;
}

std::map<std::string, Alarms::Alarm>::iterator Alarms::First(std::uint64_t now) {
  // After a clock that was ahead is set right, nothing waits longer than its period. Whole periods
  // keep the time of day.
  for (auto& [key, alarm] : m_alarms) {
    const std::uint64_t period = alarm.times.period;
    if (period == 0 || alarm.due == Timetable::kNever || alarm.due <= now + period) continue;
    const std::uint64_t earliest = std::max(now + 1, alarm.times.start);
    if (alarm.due > earliest) alarm.due -= (alarm.due - earliest) / period * period;
  }
  return std::min_element(m_alarms.begin(), m_alarms.end(),
                          [](const auto& a, const auto& b) { return a.second.due < b.second.due; });
}

std::uint64_t Alarms::GetNextTick() {
  const std::uint64_t now = windows::GetSystemTimeAsFileTime();
  const std::uint64_t ticks = windows::GetTickCount64();
  std::scoped_lock lock(m_lock);
  const auto first = First(now);
  if (!m_enabled || first == m_alarms.end() || first->second.due == Timetable::kNever) {
    return ~std::uint64_t{0};
  }
  const std::uint64_t due = first->second.due;
  return due <= now ? ticks : ticks + (due - now + 9999) / 10000;
}

void Alarms::RunDue() {
  while (const Action action = TakeDue()) action();
}

Alarms::Action Alarms::TakeDue() {
  const std::uint64_t now = windows::GetSystemTimeAsFileTime();
  std::scoped_lock lock(m_lock);
  const auto first = First(now);
  if (!m_enabled || first == m_alarms.end() || first->second.due > now) return {};
  Alarm& alarm = first->second;
  Action action = alarm.action;
  const std::uint64_t period = alarm.times.period;
  if (period == 0) {
    m_alarms.erase(first);
  } else {
    alarm.due += ((now - alarm.due) / period + 1) * period;
  }
  return action;
}

void Alarms::RunByItself() {
  std::unique_lock lock(m_lock);
  while (!m_ending) {
    m_changed.wait_for(lock, std::chrono::milliseconds(m_interval));
    if (m_ending || windows::IsClockStopped()) continue;
    lock.unlock();
    RunDue();
    lock.lock();
  }
}

}  // namespace tessel
