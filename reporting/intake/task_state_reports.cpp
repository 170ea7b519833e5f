/*
 * Turns changes of a task's state into reports. OnTaskStateChanged maps the raw state, reports the
 * change and passes it to OnTaskStateStep, which parts on-demand scans from other tasks. A scan's
 * start, resumption and halt become statistics events, while the end of another task releases the
 * result that AddTaskResult has kept. That result must be added before the end state arrives, or
 * the end finds nothing to report.
 */
#include "reporting/intake/task_state_reports.h"

#include <algorithm>

#include "platform/product/bases.h"
#include "platform/product/threats.h"
#include "platform/tessel/task_names.h"
#include "qon/datetime.h"
#include "qon/system.h"
#include "reporting/model/scan_type.h"
#include "wud_platform/bl/retried_step.h"

namespace bl::reporting {
namespace {

// Several raw states fold into one: a disabled task counts as stopped, and one that runs faulty as
// failed. A state not listed gives nothing, and the caller then reports nothing at all.
std::optional<TaskStateEnum> ToReportedState(std::uint32_t state) {
  using enum TaskStateEnum;
  switch (state) {
    case tessel::kTaskStarting:
      return TaskStarted;
    case tessel::kTaskStopped:
    case tessel::kTaskDisabled:
      return TaskStopped;
    case tessel::kTaskFailed:
    case tessel::kTaskRunningFaulty:
      return TaskFailed;
    case tessel::kTaskCompleted:
      return TaskCompleted;
    case tessel::kTaskPaused:
      return TaskPaused;
    case tessel::kTaskResuming:
      return TaskResumed;
    default:
      return std::nullopt;
  }
}

// Two scans of the product's own have no type, and no row.
std::optional<ODSScanTypeEnum> MapTaskNameToOdsScanType(const std::u16string& taskName) {
  const std::u16string name = ShortTaskName(taskName);
  if (name == tessel::profile::kInventoryScan || name == tessel::profile::kSystemMemoryScan) {
    return std::nullopt;
  }
  return OdsScanTypeOfTaskName(taskName);
}

template <class I>
qon::objptr_t<I> GetService(const ReportRoad& road, std::uint32_t line) {
  qon::objptr_t<I> service;
  qon::CheckResult(qon::GetInterface(road.Locator(), service), kIntakeSource, line);
  return service;
}

}  // namespace

void TaskStateReports::OnTaskStateChanged(const tessel::cProfileBase& profile) {
  const auto state = ToReportedState(profile.state);
  if (!state) return;
  // The change itself goes first, then the step for a scan or a kept result, then the error of a
  // failed task. An exception skips the steps that are left, but what was already added stays.
  try {
    const ReportTaskInfo task{profile.name, profile.type, profile.m_nRuntimeId};
    m_road.AddReport(task, TaskStateChangedEvent{*state});
    OnTaskStateStep(task, *state);
    if (*state == TaskStateEnum::TaskFailed) {
      m_road.AddReport(task, TaskExecutionFailedEvent{profile.lastError});
    }
  } catch (const std::exception& e) {
    QON_TRACE(m_road.Tracer(), 300) << "OnTaskStateChanged failed: " << e;
  }
}

void TaskStateReports::OnTaskStateStep(const ReportTaskInfo& task, TaskStateEnum state) {
  using enum TaskStateEnum;
  // Other tasks than on-demand scans need a step only at their end; a pause or resumption is just
  // the state change already reported.
  if (task.taskType != tessel::task_type::kOds) {
    if (state == TaskStopped || state == TaskFailed || state == TaskCompleted) {
      ReportResult(task.taskId);
    }
  } else if (state == TaskStarted) {
    ReportScanStarted(task);
  } else if (state == TaskResumed) {
    m_road.PublishStatistics(task, ScanStateChangedEvent{OnDemandTaskStateEnum::TaskResumed});
  } else {
    ReportScanHalted(task, state);
  }
}

// The scan may be what makes a late engine load its databases. Without a row for it, nothing that
// it finds would be counted.
void TaskStateReports::ReportScanStarted(const ReportTaskInfo& task) {
  const auto scanType = MapTaskNameToOdsScanType(task.taskName);
  if (!scanType) return;
  ScanStartedEvent event;
  event.scanType = *scanType;
  // DescribeScan fills the event in place, so what it has read before a failure is kept, and the
  // row is published with at least the scan type.
  try {
    DescribeScan(task.taskId, event);
  } catch (const std::exception& e) {
    QON_TRACE(m_road.Tracer(), 300) << "Not all is known of a scan that starts: " << e;
  }
  m_road.PublishStatistics(task, event);
}

void TaskStateReports::DescribeScan(std::uint32_t taskId, ScanStartedEvent& event) const {
  qon::CheckResult(GetService<IScanTaskCustomObjects>(m_road, 2983)
                       ->GetCustomScanObjects(taskId, event.customScanObjects),
                   kIntakeSource, 2988);
  const auto bases = GetService<product::IBasesInfoProvider>(m_road, 2978);
  product::BasesInfo info;
  qon::CheckResult(bases->GetBasesInfo(info), kIntakeSource, 2979);
  event.basesReleaseDate.value = info.basesTime;
  product::BasesType type{};
  qon::CheckResult(bases->GetBasesType(type), kIntakeSource, 2980);
  event.basesType = static_cast<BasesTypeEnum>(type);
}

void TaskStateReports::ReportScanHalted(const ReportTaskInfo& task, TaskStateEnum state) {
  // Counts of clean objects still held are flushed first, so that they go out before the event
  // that halts the scan.
  m_cleanObjects.FlushOkObjectCounters();
  ScanStateChangedEvent event;
  // Only stopped, failed, completed and paused get here. The cast goes by number, so both enums
  // must give these four the same values.
  event.taskState = static_cast<OnDemandTaskStateEnum>(state);
  event.finishTime = qon::datetime_t{qon::GetCurrentUtcTime()};
  event.untreated = CountUntreated(task.taskId);
  m_road.PublishStatistics(task, event);
}

std::uint32_t TaskStateReports::CountUntreated(std::uint32_t taskId) {
  product::IThreatsInfoProvider::TaskStatistics counters{};
  const result_t counted = TryThreeTimes([&] {
    return GetService<product::IThreatsInfoProvider>(m_road, 3598)
        ->GetTaskThreatStatistics(taskId, 0, counters);
  });
  // A scan whose engine has gone has ended all the same.
  if (!qon::QON_SUCCEEDED(counted)) return 0;
  return counters[1] + counters[5] + counters[6];
}

void TaskStateReports::AddTaskResult(const ReportTaskInfo& task, const TaskFinishedEvent& result) {
  std::scoped_lock lock(m_lock);
  m_results.push_back({task, result});
}

void TaskStateReports::ReportResult(std::uint32_t taskId) {
  std::optional<TaskResult> result;
  {
    // The result leaves the list under the lock, but is added to the road after the lock is
    // released. Only the first match goes: with two results kept for task 7, one end reports the
    // older and the next end the newer.
    std::scoped_lock lock(m_lock);
    const auto found = std::find_if(m_results.begin(), m_results.end(),
                                    [&](const auto& r) { return r.task.taskId == taskId; });
    if (found == m_results.end()) return;
    result = std::move(*found);
    m_results.erase(found);
  }
  m_road.AddReport(result->task, result->event);
}

}  // namespace bl::reporting
