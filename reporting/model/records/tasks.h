// What tasks report of themselves. The task that reports is in the event's ReportTaskInfo.
#pragma once

#include <string>

#include "qon/record.h"
#include "reporting/model/enum_model.h"

namespace bl::reporting {

// Tasks may run under their name followed by "$" and a number.
inline std::u16string ShortTaskName(const std::u16string& name) {
  return name.substr(0, name.find(u'$'));
}

REPORT_ENUM(TaskStateEnum, TaskStarted = 0, TaskStopped = 1, TaskFailed = 2, TaskCompleted = 3,
            TaskPaused = 4, TaskResumed = 5)
REPORT_ENUM(OnDemandTaskStateEnum, TaskStarted = 0, TaskStopped = 1, TaskFailed = 2,
            TaskCompleted = 3, TaskPaused = 4, TaskResumed = 5)
REPORT_ENUM(MonitoringTaskStateEnum, TaskStarted = 0, TaskStopped = 1, TaskPaused = 4,
            TaskResumed = 5, TaskFailed = 2)

struct TaskStateChangedEvent {
  static constexpr qon::SerialId serid = 0x0BA19841;
  TaskStateEnum taskState{};
  QON_FIELDS(TaskStateChangedEvent, taskState)
};

struct TaskExecutionFailedEvent {
  static constexpr qon::SerialId serid = 0x28CA2D0F;
  std::uint32_t errorCode = 0;
  QON_FIELDS(TaskExecutionFailedEvent, errorCode)
};

}  // namespace bl::reporting
