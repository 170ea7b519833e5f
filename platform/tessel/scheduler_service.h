// The scheduler of the older framework: sends each ordered message when it is due, and remembers
// the orders while the product doesn't run.
#pragma once

#include <map>
#include <mutex>
#include <string>
#include <utility>
#include <variant>
#include <vector>

#include "platform/tessel/records/schedule.h"
#include "platform/tessel/scheduler.h"
#include "platform/tessel/timetable.h"

namespace tessel {

// The schedules as they are stored while the product does not run.
struct StoredSchedule {
  static constexpr qon::SerialId serid = 0x5C4ED001;
  std::uint32_t messageClass = 0;
  std::uint32_t messageId = 0;
  std::uint64_t due = 0;
  qon::anyptr_t schedule;
  QON_FIELDS(StoredSchedule, messageClass, messageId, due, schedule)
};
struct StoredSchedules {
  static constexpr qon::SerialId serid = 0x5C4ED002;
  std::vector<StoredSchedule> schedules;
  QON_FIELDS(StoredSchedules, schedules)
};

// When the tasks of the profiles run next.
struct StoredRun {
  static constexpr qon::SerialId serid = 0x5C4ED003;
  std::string profile;
  std::uint64_t due = 0;
  QON_FIELDS(StoredRun, profile, due)
};
struct StoredRuns {
  static constexpr qon::SerialId serid = 0x5C4ED004;
  std::vector<StoredRun> runs;
  QON_FIELDS(StoredRuns, runs)
};

class SchedulerService final : public IScheduler {
 public:
  // The alarms end first: they run what belongs to this object.
  SchedulerService(IRoot& root, Alarms& alarms) : m_root(root), m_alarms(alarms) {}

  result_t SetSchedule(std::uint32_t messageClass, std::uint32_t messageId, qon::RecordRef schedule,
                       std::u16string_view name) override;
  result_t GetSchedule(std::uint32_t messageClass, std::uint32_t messageId,
                       qon::RecordRef schedule) override;
  result_t DeleteSchedule(std::uint32_t messageClass, std::uint32_t messageId) override;
  result_t AccessProperty(PropertyId id, PropertyAccess& access) override;

  StoredSchedules Save() const;
  // What has become due since then is sent once.
  void Restore(const StoredSchedules& stored);

 private:
  using Key = std::pair<std::uint32_t, std::uint32_t>;
  using Schedule = std::variant<cTaskSchedule, cSimpleSchedule>;

  bool Keep(Key key, qon::RecordRef schedule);
  void Fire(Key key);

  IRoot& m_root;
  Alarms& m_alarms;
  // Keeps schedules and alarms in step; the alarms' own lock comes after it.
  mutable std::mutex m_lock;
  std::map<Key, Schedule> m_schedules;
};

}  // namespace tessel
