#pragma once

#include <map>
#include <mutex>
#include <utility>
#include <variant>

#include "platform/tessel/records/schedule.h"
#include "platform/tessel/scheduler.h"
#include "platform/tessel/timetable.h"

namespace tessel {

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

 private:
  using Key = std::pair<std::uint32_t, std::uint32_t>;
  using Schedule = std::variant<cTaskSchedule, cSimpleSchedule>;

  void Fire(Key key, bool isOnce);

  IRoot& m_root;
  Alarms& m_alarms;
  std::mutex m_lock;
  std::map<Key, Schedule> m_schedules;
};

}  // namespace tessel
