/*
 * Keeps orders for messages under a pair of class and id, and sends each message through the root
 * when its alarm goes off. An order lives in two places: its record in a map, its times and action
 * as an alarm whose text key is made from the same pair. One lock is held while both are changed.
 * The alarm's action leads to Fire, which looks into the map again before it sends. Save and
 * Restore carry the records and their due times from one run to the next.
 */
#include "platform/tessel/scheduler_service.h"

#include <string>

#include "platform/tessel/property.h"
#include "platform/tessel/structure.h"
#include "platform/windows/clock.h"

namespace tessel {
namespace {

constexpr result_t kNotFound = qon::Code(0x800000C5);

// Class 5 and id 7 give "message/5/7". The slash between the numbers keeps (1, 23) and (12, 3)
// apart.
std::string AlarmKey(std::pair<std::uint32_t, std::uint32_t> key) {
  return "message/" + std::to_string(key.first) + '/' + std::to_string(key.second);
}

Timetable TimesOf(qon::RecordRef schedule) {
  return MakeTimetable(schedule, windows::GetSystemTimeAsFileTime(), /*isLocalTime=*/false);
}

}  // namespace

QON_RECORD(StoredSchedule)
QON_RECORD(StoredSchedules)
QON_RECORD(StoredRun)
QON_RECORD(StoredRuns)

result_t SchedulerService::SetSchedule(std::uint32_t messageClass, std::uint32_t messageId,
                                       qon::RecordRef schedule, std::u16string_view) {
  const Key key(messageClass, messageId);
  std::scoped_lock lock(m_lock);
  // Comes before the alarm is touched: a record of another type is refused while an earlier order
  // under this key stays whole.
  if (!Keep(key, schedule)) return qon::eInvalidType;
  const Timetable times = TimesOf(schedule);
  // The key is captured by value because the action runs long after this call has returned.
  m_alarms.Set(AlarmKey(key), times, [this, key] { Fire(key); });
  return 0;
}

bool SchedulerService::Keep(Key key, qon::RecordRef schedule) {
  if (const auto* task = schedule.As<cTaskSchedule>()) {
    m_schedules[key] = *task;
  } else if (const auto* simple = schedule.As<cSimpleSchedule>()) {
    m_schedules[key] = *simple;
  } else {
    return false;
  }
  return true;
}

// An entry for a single run is gone when its message comes: the receiver may set it again. One that
// was deleted meanwhile stays silent, one that was set anew waits for its new time.
void SchedulerService::Fire(Key key) {
  {
    std::scoped_lock lock(m_lock);
    if (!m_schedules.contains(key)) return;
    if (m_alarms.GetDue(AlarmKey(key)) == Timetable::kNever) m_schedules.erase(key);
  }
  // Sent after the lock is released. The root delivers in the calling thread, so a receiver that
  // sets or deletes a schedule from its handler would otherwise wait for a mutex that its own
  // thread holds.
  m_root.SendMessage({key.first, key.second});
}

result_t SchedulerService::GetSchedule(std::uint32_t messageClass, std::uint32_t messageId,
                                       qon::RecordRef schedule) {
  std::scoped_lock lock(m_lock);
  const auto found = m_schedules.find({messageClass, messageId});
  if (found == m_schedules.end()) return kNotFound;
  if (!schedule) return 0;
  // Assign copies what the two types have in common, so a record unrelated to the stored one gets
  // an error although the entry exists.
  return std::visit([&](const auto& stored) { return Assign(schedule, stored); }, found->second);
}

result_t SchedulerService::DeleteSchedule(std::uint32_t messageClass, std::uint32_t messageId) {
  const Key key(messageClass, messageId);
  std::scoped_lock lock(m_lock);
  m_alarms.Remove(AlarmKey(key));
  return m_schedules.erase(key) ? 0 : kNotFound;
}

result_t SchedulerService::AccessProperty(PropertyId id, PropertyAccess& access) {
  if (id != kEnabled && id != kCheckInterval) return kUnknownProperty;
  std::uint32_t value = id == kEnabled ? m_alarms.IsEnabled() : m_alarms.Interval();
  const result_t result = AccessValue(value, access);
  // Only a successful set goes on to change the alarms; for a read the work is done here.
  if (result < 0 || access.mode != PropertyAccess::kSet) return result;
  id == kEnabled ? m_alarms.Enable(value != 0) : m_alarms.SetInterval(value);
  return result;
}

StoredSchedules SchedulerService::Save() const {
  StoredSchedules stored;
  std::scoped_lock lock(m_lock);
  for (const auto& [key, schedule] : m_schedules) {
    const auto copy = [](const auto& record) { return qon::anyptr_t(record); };
    // The due time is stored beside the schedule so that Restore can resume from it instead of
    // reckoning from the schedule alone.
    stored.schedules.push_back(
        {key.first, key.second, m_alarms.GetDue(AlarmKey(key)), std::visit(copy, schedule)});
  }
  return stored;
}

void SchedulerService::Restore(const StoredSchedules& stored) {
  std::scoped_lock lock(m_lock);
  for (const StoredSchedule& entry : stored.schedules) {
    const Key key(entry.messageClass, entry.messageId);
    // An entry whose schedule has neither known type is skipped, and the rest are still restored.
    if (!Keep(key, entry.schedule)) continue;
    const Timetable times = TimesOf(entry.schedule);
    m_alarms.Resume(AlarmKey(key), times, entry.due, [this, key] { Fire(key); });
  }
}

}  // namespace tessel
