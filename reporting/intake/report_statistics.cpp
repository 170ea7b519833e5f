/*
 * Derives small statistics records from a report that has just been published. AddToStatistics
 * picks a counter by the type of the event, and the counter publishes a record straight to the
 * writer through PublishStatistics. Nothing is summed up or kept here: apart from update progress,
 * a record holds just the ones and zeros that this single report adds.
 */
#include "reporting/intake/report_statistics.h"

#include "platform/tessel/records/statistics.h"
#include "platform/tessel/task_names.h"
#include "reporting/model/records/antimalware.h"
#include "reporting/model/records/application_control.h"
#include "reporting/model/records/protection_statistics.h"
#include "reporting/model/records/system_watcher.h"
#include "reporting/model/records/updater.h"
#include "reporting/model/records/web.h"

namespace bl::reporting {
namespace {

// DispatchDetectObject gives this same value to the infected objects that it reports, so the two
// must stay equal.
constexpr std::uint32_t kInformational = 8;  // a danger

template <class Statistics>
void CountFound(Statistics& statistics, const InfectedObjectFoundEvent& event) {
  // Tested before the danger, so a vulnerability counts as one even at danger 8. Another kind of
  // malware at danger 8 adds to scanned but not to threats.
  if (event.malwareType == MalwareTypeEnum::Vulnerability) {
    statistics.vulnerabilities = 1;
  } else if (event.danger != kInformational) {
    statistics.threats = 1;
  }
}

// `found` is null for objects that only count as scanned.
void CountDetection(const ReportRoad& road, const ReportTaskInfo& task,
                    const InfectedObjectFoundEvent* found) {
  // Generic because the two scans have statistics types of their own, which share the fields used
  // here. A task of another type matches neither test below and publishes nothing.
  const auto count = [&](auto statistics) {
    statistics.scanned = 1;
    if (found) CountFound(statistics, *found);
    road.PublishStatistics(task, statistics);
  };
  if (task.taskType == tessel::task_type::kOds) count(OnDemandScanStatistics());
  if (task.taskType == tessel::task_type::kOas) count(OnAccessScanStatistics());
}

void CountProcessed(const ReportRoad& road, const ReportTaskInfo& task,
                    AntimalwareActionEnum action) {
  const bool isCured = action == AntimalwareActionEnum::Cure;
  const bool isDeleted = action == AntimalwareActionEnum::Delete;
  if (task.taskType == tessel::task_type::kOds) {
    OnDemandScanStatistics statistics;
    // The flags become 0 or 1, and at most one of the three is set, as they compare one action. An
    // on-demand scan publishes the record even when all three are 0.
    statistics.cured = isCured;
    statistics.deleted = isDeleted;
    statistics.quarantined = action == AntimalwareActionEnum::Backup;
    // On-access scans have one counter for both outcomes, so a cure and a deletion each add 1 to
    // neutralized. Other actions, Backup among them, publish nothing for them.
    road.PublishStatistics(task, statistics);
  } else if (task.taskType == tessel::task_type::kOas && (isCured || isDeleted)) {
    road.PublishStatistics(task, OnAccessScanStatistics{.neutralized = 1});
  }
}

// Results other than Allowed and Blocked publish nothing, so they do not count as scanned either.
void CountDownload(const ReportRoad& road, const ReportTaskInfo& task,
                   WevAVMonitorResultEnum result) {
  if (result == WevAVMonitorResultEnum::Allowed) {
    road.PublishStatistics(task, MalwareUrlStatistics{.allowed = 1, .scanned = 1});
  } else if (result == WevAVMonitorResultEnum::Blocked) {
    road.PublishStatistics(task, MalwareUrlStatistics{.blocked = 1, .scanned = 1});
  }
}

void CountProgram(const ReportRoad& road, const ReportTaskInfo& task,
                  ApplicationControlMalwareProcessedResultEnum result) {
  using enum ApplicationControlMalwareProcessedResultEnum;
  ApplicationControlStatistics statistics;
  // Both fields get the same 0 or 1. A program reported first as detected and then as deleted thus
  // adds one scan and one threat with the first report, and one neutralized with the second.
  statistics.threats = statistics.scanned = result == MalwareDetected;
  statistics.neutralized = result == MalwareDeleted || result == MalwareCured;
  road.PublishStatistics(task, statistics);
}

// Whatever is neither found nor deleted counts as neutralized, also what was allowed: readers of
// the statistics are used to that.
void CountBehaviour(const ReportRoad& road, const ReportTaskInfo& task,
                    SystemWatcherActionEnum result) {
  SystemWatcherStatistics statistics;
  // MalwareDeleted sets neither group of counters, so its record is published with zeros in these
  // three fields.
  statistics.threats = statistics.scanned = result == SystemWatcherActionEnum::MalwareDetected;
  statistics.neutralized = result != SystemWatcherActionEnum::MalwareDetected &&
                           result != SystemWatcherActionEnum::MalwareDeleted;
  road.PublishStatistics(task, statistics);
}

// Reached by event types that have no counter of their own, whatever the task, hence the test of
// the task type first. Unlike the other counters, this one publishes the current figures of the
// running task, not an increment.
void CountUpdate(const ReportRoad& road, const ReportTaskInfo& task) {
  if (task.taskType != tessel::task_type::kUpdater) return;
  tessel::UpdaterTaskStatistics progress;
  const result_t result = road.GetTask(task.taskName)->GetStatistics(progress);
  if (!qon::QON_SUCCEEDED(result)) {
    throw qon::ResultCodeException(kIntakeSource, 31, result, u"Can't get statistics");
  }
  road.PublishStatistics(task, UpdaterProgressEvent{progress.downloadedSizeTotal,
                                                    progress.downloadSpeed, progress.progress});
}

}  // namespace

void AddToStatistics(const ReportRoad& road, const ReportTaskInfo& task, qon::RecordRef event) {
  switch (event.Type()->serid) {
    // These two leave early, since the default would ask an updater task for its progress when it
    // changes state or fails.
    case TaskStateChangedEvent::serid:
    case TaskExecutionFailedEvent::serid:
      return;
    case InfectedObjectFoundEvent::serid:
      return CountDetection(road, task, event.As<InfectedObjectFoundEvent>());
    // Both count as scanned only: a suspicious object is no threat in the statistics.
    case SuspiciousObjectFoundEvent::serid:
    case ObjectSkippedEvent::serid:
      return CountDetection(road, task, nullptr);
    case InfectedObjectProcessedEvent::serid:
      return CountProcessed(road, task, event.As<InfectedObjectProcessedEvent>()->action);
    case WebInfectedDownloadProcessedEvent::serid:
      return CountDownload(road, task, event.As<WebInfectedDownloadProcessedEvent>()->result);
    case ApplicationControlMalwareProcessedEvent::serid:
      return CountProgram(road, task, event.As<ApplicationControlMalwareProcessedEvent>()->result);
    case SystemWatcherMalwareProcessedEvent::serid:
      return CountBehaviour(road, task, event.As<SystemWatcherMalwareProcessedEvent>()->result);
    // Clean, archive and packed objects also end here and add nothing for a scan task.
    default:
      return CountUpdate(road, task);
  }
}

}  // namespace bl::reporting
