// A schedule that begins at a moment, or as soon as the product runs again if it does not run then.
#pragma once

#include "platform/tessel/records/schedule.h"
#include "qon/datetime.h"

namespace bl {

inline tessel::cTaskSchedule ScheduleAt(qon::FileTime time,
                                        tessel::ScheduleType type = tessel::ScheduleType::kOnce) {
  tessel::cTaskSchedule schedule;
  schedule.mode = tessel::ScheduleMode::kTimetable;
  schedule.type = type;
  schedule.firstRun = qon::FileTimeToUnixSeconds(time);
  schedule.runMissed = 1;
  return schedule;
}

}  // namespace bl
