// The course of the product's tasks: each change of state is reported, a scan gets its row when it
// starts, and an update tells its result when it has ended.
#pragma once

#include <mutex>
#include <vector>

#include "platform/tessel/records/profile.h"
#include "reporting/intake/clean_objects.h"
#include "reporting/model/records/tasks.h"
#include "reporting/model/records/updater.h"

namespace bl::reporting {

struct ScanStartedEvent;

class TaskStateReports {
 public:
  TaskStateReports(const ReportRoad& road, CleanObjects& cleanObjects)
      : m_road(road), m_cleanObjects(cleanObjects) {}

  void OnTaskStateChanged(const tessel::cProfileBase& profile);
  // Keeps the result of a task until its state says that it has ended.
  void AddTaskResult(const ReportTaskInfo& task, const TaskFinishedEvent& result);

 private:
  struct TaskResult {
    ReportTaskInfo task;
    TaskFinishedEvent event;
  };

  void OnTaskStateStep(const ReportTaskInfo& task, TaskStateEnum state);
  void ReportScanStarted(const ReportTaskInfo& task);
  void DescribeScan(std::uint32_t taskId, ScanStartedEvent& event) const;
  void ReportScanHalted(const ReportTaskInfo& task, TaskStateEnum state);
  std::uint32_t CountUntreated(std::uint32_t taskId);
  void ReportResult(std::uint32_t taskId);

  const ReportRoad& m_road;
  CleanObjects& m_cleanObjects;
  std::mutex m_lock;  // guards the next
  std::vector<TaskResult> m_results;
};

}  // namespace bl::reporting
