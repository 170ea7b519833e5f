/*
 * Turns events about threats into report records. Most entry points first have TakeUp read the
 * threat into a Detection, and stop if there is no task or verdict to report under. They then
 * branch: unwanted programs first, whatever task found them, and after that by task type into
 * system watcher, host intrusion prevention, web download or plain scan. The last four fill a
 * record of their own type and add it for each object. Backups and single rollback actions read
 * the threat themselves. Nothing is kept between calls.
 */
#include "reporting/intake/detection_reports.h"

#include "platform/tessel/records/object_kinds.h"
#include "platform/tessel/task_names.h"
#include "qon/filesystem.h"
#include "qon/utf.h"
#include "reporting/intake/pupware_reports.h"
#include "reporting/intake/readable_text.h"
#include "reporting/intake/threat_reader.h"
#include "reporting/intake/treatment_maps.h"
#include "reporting/model/records/application_control.h"
#include "reporting/model/records/system_watcher.h"
#include "reporting/model/records/web.h"

namespace bl::reporting {
namespace {

using namespace product::threat_action;
namespace property = product::threat_property_id;
using antimalware::pupware::EventKind;
using antimalware::pupware::PupwareDetectEvent;

// What the handlers need to know of one threat, gathered once by TakeUp. It refers to the road and
// the context without owning them, so it must not outlive the event call that made it.
struct Detection {
  const ReportRoad& road;
  product::IThreatContext& context;
  ThreatReader threat;
  ReportTaskInfo task;
  product::VerdictInfo verdict;

  MalwareTypeEnum MalwareType() const { return static_cast<MalwareTypeEnum>(verdict.detectType); }
  std::u16string DetectName() const { return ReadableText(verdict.threatName); }
  bool IsPupware() const { return MalwareType() == MalwareTypeEnum::Pupware; }
  void TraceUnknownAction(std::uint32_t action) const {
    QON_TRACE(road.Tracer(), 500) << "Unknown threats_disinfect::Actions: " << action;
  }
};

// Nothing for a threat that no task has found, and for one that is not to be reported.
std::optional<Detection> TakeUp(const ReportRoad& road, product::IThreatContext& context,
                                bool isFoundNow = false) {
  // The task is asked for first: without one the verdict is not read at all. Only OnDetect sets
  // isFoundNow; the later events leave it false.
  ThreatReader threat(road, context);
  auto task = threat.GetTaskInfo(isFoundNow);
  if (!task) return std::nullopt;
  auto verdict = threat.GetVerdict();
  if (!verdict) return std::nullopt;
  return Detection{road, context, std::move(threat), *std::move(task), *std::move(verdict)};
}

// Ends the handler with an exception whose text carries the number, such as "Unknown Pupware
// untreated action: 64" for action 64. The line is a fixed number that the caller hands in.
[[noreturn]] void ThrowUnknownAction(std::uint32_t line, const char* text, std::uint32_t action) {
  throw qon::CheckFailedException(kIntakeSource, line,
                                  qon::FromUtf8(text + std::to_string(action)));
}

// Calls with the record for each object that the threat consists of, or once for the process that
// was terminated.
template <class Record, class Report>
void ForEachCulprit(const ThreatReader& threat, bool isTerminated, Record record,
                    const Report& report) {
  // A terminated process stands for the whole threat: one report with its own id and image path,
  // and no object is looked at. If the reader has no such process, the objects are reported as for
  // other actions, so the event can still show up.
  if (isTerminated) {
    if (const auto process = threat.GetTerminatedProcessInfo()) {
      record.processId = process->id;
      record.imagePath = record.infectedObjectName = process->imagePath;
      return report(record);
    }
  }
  // All objects share the one process id. The record is this function's own copy, so fields that
  // the caller filled stay the same from object to object while the two names are overwritten. A
  // threat without objects makes no report.
  record.processId = threat.GetProcessIdentity();
  for (const product::ObjectInfo& object : threat.CollectDetectedObjects()) {
    record.imagePath = record.infectedObjectName = object.name;
    report(record);
  }
}

// Potentially unwanted programs.

void ReportPupware(const Detection& detection, PupwareSettingsChangeResultEnum result) {
  ProcessPupwareEvent(detection.road, detection.task.taskId, detection.context, result);
}

void OnPupwareDetected(const Detection& detection) {
  using enum PupwareSettingsChangeResultEnum;
  qon::ITracer* const tracer = detection.road.Tracer();
  const PupwareDetectEvent event(tracer, detection.context);
  bool shouldTrack = false;
  qon::CheckResult(event.GetTrackingStatus(shouldTrack), kIntakeSource, 566);
  QON_TRACE(tracer, 700) << "OnDetect pupware detect, shouldTrack " << std::uint32_t{shouldTrack};
  // An untracked program is reported as allowed at once, and its event type is not asked for. For
  // a tracked one only kBlocked makes a report; other types end here with just the trace.
  if (!shouldTrack) return ReportPupware(detection, Allowed);
  EventKind kind{};
  qon::CheckResult(event.GetEventType(kind), kIntakeSource, 571);
  QON_TRACE(tracer, 700) << "OnDetect pupware detect, eventType " << kind;
  if (kind == EventKind::kBlocked) ReportPupware(detection, Blocked);
}

// Blocking and rolling back both count as BlockedByUser. An action outside these three is only
// traced, unlike in OnPupwareUntreated, which throws for it.
void OnPupwareTreated(const Detection& detection, std::uint32_t action) {
  using enum PupwareSettingsChangeResultEnum;
  QON_TRACE(detection.road.Tracer(), 700) << "OnTreated pupware detect, action " << action;
  if (action == kAllow) return ReportPupware(detection, Allowed);
  if (action == kBlock || action == kRollback) return ReportPupware(detection, BlockedByUser);
  detection.TraceUnknownAction(action);
}

// A rollback becomes RollbackFailed here, where OnPupwareTreated has BlockedByUser. kBlock has no
// result in this case and throws like any other number.
void OnPupwareUntreated(const Detection& detection, std::uint32_t action) {
  using enum PupwareSettingsChangeResultEnum;
  QON_TRACE(detection.road.Tracer(), 700) << "OnUntreated pupware detect, action " << action;
  if (action == kAllow) return ReportPupware(detection, Allowed);
  if (action == kRollback) return ReportPupware(detection, RollbackFailed);
  ThrowUnknownAction(1329, "Unknown Pupware untreated action: ", action);
}

// Found by the system watcher in a program's behaviour.

template <class Event>
void ReportBehaviour(const Detection& detection, SystemWatcherActionEnum result,
                     bool isTerminated = false) {
  Event event;
  event.result = result;
  event.malwareType = detection.MalwareType();
  event.detectName = detection.DetectName();
  // The report goes under the system watcher's own profile and type, and takes just the id from
  // the task that found the threat. This matters for OnMalwareRolledBack, which comes here without
  // checking the task type.
  const ReportTaskInfo task{tessel::profile::kSystemWatcher, tessel::task_type::kSystemWatcher,
                            detection.task.taskId};
  ForEachCulprit(detection.threat, isTerminated, event,
                 [&](const Event& culprit) { detection.road.AddReport(task, culprit); });
}

// An empty result means that no report is made. Deleting now and deleting on reboot both give
// MalwareDeleted, and the three cures all give MalwareCured, so the report does not tell when the
// treatment takes effect.
std::optional<SystemWatcherActionEnum> MapBehaviourTreatment(const Detection& detection,
                                                             std::uint32_t action) {
  using enum SystemWatcherActionEnum;
  switch (action) {
    case kBlock:
      return MalwareBlocked;
    case kTerminate:
      return MalwareTerminated;
    case kDelete:
    case kDeleteOnReboot:
      return MalwareDeleted;
    case kSkip:
      return MalwareIgnored;
    case kCure:
    case kCureOnReboot:
    case kSpecialCure:
      // Only a trace: the cure is still reported below, unlike kAddToExclusions, which is traced
      // and then dropped.
      QON_TRACE(detection.road.Tracer(), 500)
          << "Possible duplicate SW2 threats_disinfect::Actions: " << action;
      return MalwareCured;
    case kAddToExclusions:
      QON_TRACE(detection.road.Tracer(), 500)
          << "Skipped SW2 threats_disinfect::Actions: " << action;
      return std::nullopt;
    default:
      detection.TraceUnknownAction(action);
      return std::nullopt;
  }
}

void OnBehaviourTreated(const Detection& detection, std::uint32_t action) {
  if (const auto result = MapBehaviourTreatment(detection, action)) {
    ReportBehaviour<SystemWatcherMalwareProcessedEvent>(detection, *result, action == kTerminate);
  }
}

void OnBehaviourUntreated(const Detection& detection, std::uint32_t action) {
  using enum SystemWatcherActionEnum;
  // Checked before anything is added, so an unexpected action throws with no report made. The
  // result is one step behind the action: kTerminate gives MalwareDetected, for the process if it
  // is known, and kDelete gives MalwareTerminated for each object.
  if (action != kTerminate && action != kDelete) {
    ThrowUnknownAction(1354, "Unknown SW2 untreated action: ", action);
  }
  ReportBehaviour<SystemWatcherMalwareNotProcessedEvent>(
      detection, action == kTerminate ? MalwareDetected : MalwareTerminated, action == kTerminate);
}

// Found by the host intrusion prevention. Each kind of threat has a table, and an enumeration of
// results, of its own. These have the same numbers for what the tables share.

template <class Event, class Result>
void AddHipsReport(const Detection& detection, const ApplicationControlDetectedObjectInfo& object,
                   Result result) {
  Event event;
  // Copies just the part that these events inherit, with the names and the process id. The result
  // has a different type in each event, so it lies outside that part and is set next.
  static_cast<ApplicationControlDetectedObjectInfo&>(event) = object;
  // The cast goes by number, from the caller's enumeration to the one of this event. A new result
  // must therefore have the same number in each enumeration that can receive it.
  event.result = static_cast<decltype(event.result)>(result);
  detection.road.AddReport(
      {tessel::profile::kHipsTask, tessel::task_type::kHips, detection.task.taskId}, event);
}

template <class Result>
void PublishHips(const Detection& detection, const ApplicationControlDetectedObjectInfo& object,
                 Result result) {
  // A kind that is not named here goes to the malware table, so no threat is lost for its kind.
  // Result may belong to another table: OnDetect and OnUntreated pass the malware enumeration for
  // all kinds.
  switch (detection.MalwareType()) {
    case MalwareTypeEnum::Adware:
      return AddHipsReport<ApplicationControlAdwareProcessedEvent>(detection, object, result);
    case MalwareTypeEnum::Riskware:
      return AddHipsReport<ApplicationControlRiskwareProcessedEvent>(detection, object, result);
    case MalwareTypeEnum::Suspicion:
      return AddHipsReport<ApplicationControlSuspicionProcessedEvent>(detection, object, result);
    default:
      return AddHipsReport<ApplicationControlMalwareProcessedEvent>(detection, object, result);
  }
}

void PublishHipsTreated(const Detection& detection,
                        const ApplicationControlDetectedObjectInfo& object, std::uint32_t action) {
  qon::ITracer* const tracer = detection.road.Tracer();
  // Generic because the mappings below need not return the same type. An empty result means that
  // the action has no place in the table, and the object is left out.
  const auto publish = [&](const auto& result) {
    if (result) PublishHips(detection, object, *result);
  };
  switch (detection.MalwareType()) {
    // Adware shares the riskware mapping but still lands in its own table, since PublishHips
    // chooses again by kind.
    case MalwareTypeEnum::Adware:
    case MalwareTypeEnum::Riskware:
      return publish(MapHipsRiskwareAction(tracer, action));
    case MalwareTypeEnum::Suspicion:
      return publish(MapHipsSuspicionAction(tracer, action));
    default:
      return publish(MapHipsMalwareAction(tracer, action));
  }
}

template <class Publish>
void ForEachHipsCulprit(const Detection& detection, bool isTerminated, const Publish& publish) {
  ApplicationControlDetectedObjectInfo object;
  object.detectName = detection.DetectName();
  ForEachCulprit(detection.threat, isTerminated, object, publish);
}

// Found in a download from the web.

// The anti-malware databases are newer than the reports, and may tell of kinds that these lack.
WebAVMalwareTypeEnum ToWebMalwareType(std::uint32_t number) {
  const auto type = static_cast<WebAVMalwareTypeEnum>(number);
  return ModelOf(type).Has(number) ? type : WebAVMalwareTypeEnum::Unknown;
}

template <class Event>
void ForEachDownload(const Detection& detection, Event event, const auto& report) {
  // The event is taken by value and arrives with what is particular to it, such as a result or a
  // reason; this adds what all downloads share.
  event.malwareType = ToWebMalwareType(detection.verdict.detectType);
  event.detectName = detection.DetectName();
  event.processId = detection.threat.GetUniquePidOrPid();
  for (const product::ObjectInfo& object : detection.threat.CollectDetectedObjects()) {
    event.url = object.name;
    // An object that is neither a script nor a URL counts as a file.
    event.objectType = object.type == tessel::object_kind::kScript ? WebAVObjectTypeEnum::Script
                       : object.type == tessel::object_kind::kUrl  ? WebAVObjectTypeEnum::URL
                                                                   : WebAVObjectTypeEnum::File;
    report(event);
  }
}

template <class Event>
void ReportDownload(const Detection& detection, const Event& filled) {
  const ReportTaskInfo task{tessel::task_type::kHttpScan, tessel::task_type::kHttpScan,
                            detection.task.taskId};
  ForEachDownload(detection, filled,
                  [&](const Event& event) { detection.road.AddReport(task, event); });
}

std::optional<WevAVMonitorResultEnum> MapDownloadAction(const Detection& detection,
                                                        std::uint32_t action) {
  // Serves both the treated and the untreated event: an action gives the same result in both, and
  // the record type tells them apart. Other actions are traced and make no report.
  if (action == kAllow) return WevAVMonitorResultEnum::Allowed;
  if (action == kBlock) return WevAVMonitorResultEnum::Blocked;
  detection.TraceUnknownAction(action);
  return std::nullopt;
}

void OnDownloadTreated(const Detection& detection, std::uint32_t action) {
  if (const auto result = MapDownloadAction(detection, action)) {
    ReportDownload(detection, WebInfectedDownloadProcessedEvent{.result = *result});
  }
}

// A reason that the reports do not know is passed on: subscribers hear of it, no row is made.
WebAVNotProcessedReasonEnum GetDownloadReason(const Detection& detection) {
  using product::NotCuredReason;
  // Stands for a missing property as well as for an unlisted reason, so subscribers cannot tell
  // the two apart. Only the unlisted one is traced, since a missing one has no number to show.
  constexpr WebAVNotProcessedReasonEnum kUnknown{3};
  const auto reason = detection.threat.GetThreatProperty<std::uint32_t>(property::kNotCuredReason);
  if (!reason) return kUnknown;
  switch (static_cast<NotCuredReason>(*reason)) {
    case NotCuredReason::kCancelled:
      return WebAVNotProcessedReasonEnum::Cancelled;
    case NotCuredReason::kPostponed:
      return WebAVNotProcessedReasonEnum::Postponed;
    case NotCuredReason::kReadError:
      return WebAVNotProcessedReasonEnum::ReadError;
    default:
      QON_TRACE(detection.road.Tracer(), 500) << "Unknown enNotCuredReason: " << *reason;
      return kUnknown;
  }
}

void OnDownloadUntreated(const Detection& detection, std::uint32_t action) {
  if (const auto result = MapDownloadAction(detection, action)) {
    WebInfectedDownloadNotProcessedEvent event;
    event.result = *result;
    event.reason = GetDownloadReason(detection);
    ReportDownload(detection, event);
  }
}

// Found by a scanner.

// What the scanners report of themselves comes as messages, not this way.
bool IsFoundByTask(const ThreatReader& threat) {
  // A missing property is an empty optional, which equals no number, so such a threat counts as
  // not found by a task.
  return threat.GetThreatProperty<std::uint32_t>(property::kSourceKind) == product::kTaskSource;
}

template <class Event>
void ReportInfected(const Detection& detection, Event event) {
  // Fills the common fields once; the caller has set the action and any failure reason beforehand.
  // Only the object changes between reports, so a threat with three object payloads gives three
  // records that differ in that field alone.
  event.detectName = detection.DetectName();
  event.danger = detection.verdict.dangerLevel;
  event.verdict = detection.verdict.detectStatus;
  event.malwareType = detection.MalwareType();
  detection.threat.GetVerdictRecordIds(event);
  for (const auto& object : detection.threat.CollectScanObjectPayloads(detection.task)) {
    event.object = object;
    detection.road.AddReport(detection.task, event);
  }
}

void OnInfectedTreated(const Detection& detection, std::uint32_t action) {
  // An action without a counterpart in the reports ends here without a trace, and so does a threat
  // whose source is not a task.
  const auto reported = MapTreatAction(action);
  if (!reported || !IsFoundByTask(detection.threat)) return;
  InfectedObjectProcessedEvent event;
  event.action = *reported;
  ReportInfected(detection, event);
}

void OnInfectedUntreated(const Detection& detection, std::uint32_t action) {
  const auto reported = MapTreatAction(action);
  if (!reported || !IsFoundByTask(detection.threat)) return;
  InfectedObjectNotProcessedEvent event;
  event.action = *reported;
  const auto reason = detection.threat.GetThreatProperty<std::uint32_t>(property::kNotCuredReason);
  // A missing reason is mapped like the number 0, so it does not keep the report from being made.
  event.failureReason = MapNotCuredReason(reason.value_or(0));
  ReportInfected(detection, event);
}

// A copy was made before the treatment: that is reported whatever kind of threat it is.
void ReportBackup(const ReportRoad& road, product::IThreatContext& context) {
  // Reads the threat itself instead of calling TakeUp, because the verdict is wanted even for a
  // threat that is otherwise kept silent; TakeUp would give nothing for it.
  ThreatReader threat(road, context);
  if (!IsFoundByTask(threat)) return;
  auto task = threat.GetTaskInfo();
  if (!task) return;
  auto verdict = threat.GetVerdict(/*evenSilent=*/true);
  if (!verdict) return;
  InfectedObjectProcessedEvent event;
  event.action = AntimalwareActionEnum::Backup;
  // The Detection is built in the order of its fields; a reordering there must be followed here
  // and in TakeUp.
  ReportInfected({road, context, std::move(threat), *std::move(task), *std::move(verdict)}, event);
}

SystemWatcherRollbackResultEnum MapRollbackResult(qon::ITracer* tracer,
                                                  const product::RollbackActionInfo& action) {
  using enum SystemWatcherRollbackResultEnum;
  // Both numbers must match: {2, 3} gives RollbackRegistryObjectRestored, but {0, 3} gives
  // RollbackFileRestored. Actions 1 and 3 on a file have the same result.
  static constexpr struct {
    std::uint32_t objectType, actionType;
    SystemWatcherRollbackResultEnum result;
  } kResults[] = {{0, 0, RollbackFileDeleted},           {0, 1, RollbackFileRestored},
                  {0, 2, RollbackFileRenamed},           {0, 3, RollbackFileRestored},
                  {2, 0, RollbackRegistryObjectDeleted}, {2, 3, RollbackRegistryObjectRestored},
                  {1, 4, RollbackProcessTerminated}};
  for (const auto& [objectType, actionType, result] : kResults) {
    if (objectType == action.objectType && actionType == action.actionType) return result;
  }
  // Indexed by object type, so the order must stay file 0, process 1, registry 2, as in the table
  // above. A type from 3 up has no name and takes the other trace.
  constexpr const char* kObjects[] = {"file", "process", "registry"};
  if (action.objectType < std::size(kObjects)) {
    QON_TRACE(tracer, 500) << "Unknown threats_disinfect::RollbackActionInfo "
                           << kObjects[action.objectType] << " action type: " << action.actionType;
  } else {
    QON_TRACE(tracer, 500) << "Unknown threats_disinfect::RollbackActionInfo object type: "
                           << action.objectType;
  }
  return RollbackFileDeleted;
}

}  // namespace

void OnDetect(const ReportRoad& road, product::IThreatContext& context) {
  const auto detection = TakeUp(road, context, /*isFoundNow=*/true);
  if (!detection) return;
  const std::u16string& taskType = detection->task.taskType;
  if (detection->IsPupware()) {
    OnPupwareDetected(*detection);
  } else if (taskType == tessel::task_type::kSystemWatcher) {
    ReportBehaviour<SystemWatcherMalwareProcessedEvent>(*detection,
                                                        SystemWatcherActionEnum::MalwareDetected);
  } else if (taskType == tessel::task_type::kHipsTask) {
    ForEachHipsCulprit(*detection, /*isTerminated=*/false, [&](const auto& object) {
      PublishHips(*detection, object,
                  ApplicationControlMalwareProcessedResultEnum::MalwareDetected);
    });
  } else if (taskType == tessel::task_type::kHttpScan) {
    // The event goes in without a result, since nothing has been done about the download yet.
    ReportDownload(*detection, WebInfectedDownloadDetectedEvent());
  } else if (IsFoundByTask(detection->threat)) {
    // Here the source is checked before the call; OnTreated and OnUntreated leave that check to
    // their infected-object handlers.
    ReportInfected(*detection, InfectedObjectFoundEvent());
  }
}

void OnTreatAction(const ReportRoad& road, std::uint32_t action, product::IThreatContext& context,
                   result_t result) {
  product::VerdictInfo verdict;
  const auto tracePupware = [&] {
    QON_TRACE(road.Tracer(), 700) << "OnTreatAction pupware detect, action" << action;
  };
  // This reading of the verdict is for the trace only: a failure is ignored and the rest goes on
  // as before.
  if (context.GetVerdictInfo(verdict) >= 0 &&
      static_cast<MalwareTypeEnum>(verdict.detectType) == MalwareTypeEnum::Pupware) {
    tracePupware();
  }
  // A backup counts only with exactly sOk; another success code does not make a report.
  if (action == kBackup && result == qon::sOk) return ReportBackup(road, context);
  if (action != kAllow) return;
  const auto detection = TakeUp(road, context);
  if (!detection) return;
  if (detection->IsPupware()) {
    tracePupware();
    ReportPupware(*detection, PupwareSettingsChangeResultEnum::Allowed);
  } else if (detection->task.taskType == tessel::task_type::kSystemWatcher) {
    ReportBehaviour<SystemWatcherMalwareProcessedEvent>(*detection,
                                                        SystemWatcherActionEnum::MalwareAllowed);
  }
}

void OnTreated(const ReportRoad& road, std::uint32_t action, product::IThreatContext& context) {
  const auto detection = TakeUp(road, context);
  if (!detection) return;
  const std::u16string& taskType = detection->task.taskType;
  if (detection->IsPupware()) {
    OnPupwareTreated(*detection, action);
  } else if (taskType == tessel::task_type::kSystemWatcher) {
    OnBehaviourTreated(*detection, action);
  } else if (taskType == tessel::task_type::kHipsTask) {
    ForEachHipsCulprit(*detection, action == kTerminate,
                       [&](const auto& object) { PublishHipsTreated(*detection, object, action); });
  } else if (taskType == tessel::task_type::kHttpScan) {
    OnDownloadTreated(*detection, action);
  } else {
    OnInfectedTreated(*detection, action);
  }
}

void OnUntreated(const ReportRoad& road, std::uint32_t action, product::IThreatContext& context) {
  const auto detection = TakeUp(road, context);
  if (!detection) return;
  const std::u16string& taskType = detection->task.taskType;
  if (detection->IsPupware()) {
    OnPupwareUntreated(*detection, action);
  } else if (taskType == tessel::task_type::kSystemWatcher) {
    OnBehaviourUntreated(*detection, action);
  } else if (taskType == tessel::task_type::kHipsTask) {
    // The result is MalwareIgnored whatever the action was; the action decides only whether the
    // process or the objects are named.
    ForEachHipsCulprit(*detection, action == kTerminate, [&](const auto& object) {
      PublishHips(*detection, object, ApplicationControlMalwareProcessedResultEnum::MalwareIgnored);
    });
  } else if (taskType == tessel::task_type::kHttpScan) {
    OnDownloadUntreated(*detection, action);
  } else {
    OnInfectedUntreated(*detection, action);
  }
}

void OnRollbackActions(const ReportRoad& road, product::IThreatContext& context,
                       const product::RollbackActionInfo& action) {
  // Task, object and verdict are read in turn, and the lack of any one ends the call before a
  // record is begun.
  const ThreatReader threat(road, context);
  const auto task = threat.GetTaskInfo();
  if (!task) return;
  product::ObjectInfo object;
  const result_t found = context.GetObjectInfo(object);
  if (found < 0) {
    QON_TRACE(road.Tracer(), 300) << "GetObjectInfo failed" << qon::Hex(found);
    return;
  }
  const auto verdict = threat.GetVerdict();
  if (!verdict) return;

  SystemWatcherRollbackProcessedEvent event;
  event.result = MapRollbackResult(road.Tracer(), action);
  event.infectedObjectName = object.name;
  event.detectName = ReadableText(verdict->threatName);
  // Action types 1 and 2 are named by their second location and the rest by the first. A renamed
  // file, type 2, is thus reported as location2 joined with name2, and a deleted one, type 0, as
  // location1 with name1.
  const bool isSecondLocation = action.actionType == 1 || action.actionType == 2;
  event.rolledBackObjectName = isSecondLocation
                                   ? qon::filesystem::Join(action.location2, action.name2)
                                   : qon::filesystem::Join(action.location1, action.name1);
  event.malwareType = static_cast<MalwareTypeEnum>(verdict->detectType);
  // A process id is stored only if the road knows that process. Otherwise the image path
  // identifies it, and if that is empty, the name of the infected object. Just one of the two
  // fields is set here.
  if (action.processId != 0 && road.IsProcessKnown(action.processId)) {
    event.processId = action.processId;
  } else {
    event.imagePath = action.imagePath.empty() ? object.name : action.imagePath;
  }
  road.AddReport({tessel::profile::kSystemWatcher, tessel::task_type::kSystemWatcher, task->taskId},
                 event);
}

void OnMalwareRolledBack(const ReportRoad& road, product::IThreatContext& context) {
  // Reported for each object of the threat, under the system watcher even when another task found
  // it.
  if (const auto detection = TakeUp(road, context)) {
    ReportBehaviour<SystemWatcherMalwareProcessedEvent>(
        *detection, SystemWatcherActionEnum::MalwareActionsRolledBack);
  }
}

}  // namespace bl::reporting
