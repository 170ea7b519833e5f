/*
 * Carries a finished report to its receivers and offers the lookups that report makers share.
 * AddReport tells the subscribers first, then the writer, and at last derives statistics, which
 * come back through PublishStatistics. The lookups ask product services for processes and tasks;
 * IsProcessKnown and FindThreatTask trace a failed lookup and return a plain answer, while GetTask
 * throws.
 */
#include "reporting/intake/report_road.h"

#include "platform/product/process_monitor.h"
#include "platform/tessel/records/profile.h"
#include "platform/tessel/task_manager.h"
#include "qon/system.h"
#include "reporting/intake/report_statistics.h"
#include "reporting/model/records/antimalware.h"
#include "wud_platform/bl/retried_step.h"

namespace bl::reporting {
namespace {

// The bulk of a scan's reports, which are no threats.
bool IsForWriterOnly(qon::SerialId event) {
  return event == CleanObjectFoundEvent::serid || event == ArchiveObjectFoundEvent::serid ||
         event == PackedObjectFoundEvent::serid || event == ObjectSkippedEvent::serid;
}

}  // namespace

ReportTaskInfo TaskOf(const tessel::TesselStruct161600& header) {
  return {header.m_sTaskName, header.m_sTaskType, header.m_nTaskId};
}

void ReportRoad::AddReport(const ReportTaskInfo& task, qon::RecordRef event) const {
  const qon::SerialId id = event.Type()->serid;
  QON_TRACE(m_tracer, 800) << "Add report: task name = " << task.taskName
                           << "; task type = " << task.taskType << "; event serid = " << id;
  // These four kinds skip the subscribers but still reach the writer and the statistics.
  if (!IsForWriterOnly(id)) m_tellSubscribers(task, event);
  m_writer->Publish(task, event);
  // Comes last because it can throw: by then the report has been told and published.
  AddToStatistics(*this, task, event);
}

// Does not go through AddReport, so statistics are not counted again. An UpdaterProgressEvent of
// an updater task would otherwise lead to the next one without end.
void ReportRoad::PublishStatistics(const ReportTaskInfo& task, qon::RecordRef statistics) const {
  m_writer->Publish(task, statistics);
}

bool ReportRoad::IsProcessKnown(std::optional<std::uint64_t> processId) const {
  // These count as known without a lookup: no id, an id with all bits set, 4 and 8. Zero is not
  // among them and is looked up as a pid.
  if (!processId || *processId == ~std::uint64_t{0} || *processId == 4 || *processId == 8) {
    return true;
  }
  qon::objptr_t<product::IProcessMonitor> monitor;
  result_t result = qon::GetInterface(Locator(), monitor);
  if (!qon::QON_SUCCEEDED(result)) {
    QON_TRACE(m_tracer, 300) << "Failed to get app_ctrl::IProcessMonitor, error "
                             << qon::Hex(result);
    return false;
  }
  qon::objptr_t<product::IProcess> process;
  result = TryThreeTimes([&] {
    // An id with upper bits is more than a pid and is looked up whole: 0x1000001A4 goes to
    // GetProcess, while 0x1A4 goes to GetProcessByPid.
    return *processId >> 32
               ? monitor->GetProcess(*processId, process.Ref())
               : monitor->GetProcessByPid(static_cast<std::uint32_t>(*processId), process.Ref());
  });
  if (qon::QON_SUCCEEDED(result)) return true;
  QON_TRACE(m_tracer, 300) << "Failed to get IProcess for pid " << *processId << ", error "
                           << qon::Hex(result);
  return false;
}

std::optional<ReportTaskInfo> ReportRoad::FindThreatTask(std::uint32_t taskId,
                                                         bool isFoundNow) const {
  auto remembered = m_threatTasks->Find(taskId);
  // A threat found just now makes the task manager be asked again, which refreshes what is
  // remembered. If that fails, the remembered task, when there is one, is still returned.
  if (remembered && !isFoundNow) return remembered;
  tessel::cProfileBase profile;
  const result_t result = m_environment.GetTM().GetTaskInfo(taskId, profile);
  if (result >= 0) {
    const ReportTaskInfo task{profile.name, profile.type, taskId};
    m_threatTasks->Remember(task);
    return task;
  }
  if (!remembered) {
    QON_TRACE(m_tracer, 300) << "Failed to get info for task id " << taskId
                             << ", ts_err: " << std::hex << result;
  }
  return remembered;
}

qon::objptr_t<product::IOnDemandTask> ReportRoad::GetTask(const std::u16string& name) const {
  constexpr const char* kWrapper =
      "application_infrastructure\\facade\\product\\task_manager\\wrappers\\detail/"
      "task_manager_base";
  qon::objptr_t<product::IOnDemandTaskManager> tasks;
  qon::CheckResult(qon::GetInterface(Locator(), tasks), kWrapper, 22);
  qon::objptr_t<product::IOnDemandTask> task;
  const result_t found = tasks->GetTask(name, task.Ref());
  // Success without a task is turned into eNotFound, so callers such as CountUpdate can use the
  // returned pointer without testing it.
  qon::CheckResult(found >= 0 && !task ? qon::eNotFound : found, kWrapper, 28);
  return task;
}

}  // namespace bl::reporting
