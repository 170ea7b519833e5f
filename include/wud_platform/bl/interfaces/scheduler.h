// Timed events. Whoever needs one chooses an id for it and hears of it through
// SignalHub::OnScheduledEvent.
#pragma once

#include <cstdint>

#include "qon/object.h"
#include "qon/record.h"

namespace bl {

struct SimpleSchedule {
  std::uint32_t period = 0;  // seconds; 0 for a single event
  std::uint32_t delay = 0;   // seconds until the first event
  std::uint32_t value = 0;
  const char* name = "";
  bool flag = false;
};

struct IScheduler : qon::IObject {
  static constexpr qon::InterfaceId iid = 0xD802FAB0;
  // An id for those who have none of their own.
  virtual std::uint32_t MakeScheduleId(const char* name) { return 0; }
  // An empty record asks only whether there is such a schedule.
  virtual qon::result_t GetSchedule(std::uint32_t id, qon::RecordRef schedule = {}) {
    return qon::eNotImplemented;
  }
  virtual qon::result_t SetSimpleSchedule(std::uint32_t id, const SimpleSchedule& schedule) {
    return qon::eNotImplemented;
  }
  virtual qon::result_t SetSchedule(std::uint32_t id, qon::RecordRef schedule,
                                    const char* name = nullptr) {
    return qon::eNotImplemented;
  }
  virtual qon::result_t DeleteSchedule(std::uint32_t id) { return qon::eNotImplemented; }
  virtual qon::result_t EnableScheduler(bool enable) { return qon::eNotImplemented; }
  // Milliseconds between two looks at the schedules.
  virtual std::uint32_t GetCheckInterval() { return 0; }
  virtual qon::result_t SetCheckInterval(std::uint32_t milliseconds) {
    return qon::eNotImplemented;
  }
};

}  // namespace bl
