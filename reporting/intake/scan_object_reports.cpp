/*
 * Turns the scanners' messages about single objects into reports. OnOdsDetectObject and
 * OnOasDetectObject each let TakeUp sort out messages that are not theirs and clean objects that
 * need no report, then describe the scanned object in the form of their scan. DispatchDetectObject
 * goes on by object status, and what it has no case for goes to ReportScanFailed. The field
 * m_nDetectNotCuredReason has to be read together with the status, as the same number means
 * different things under different ones.
 */
#include "reporting/intake/scan_object_reports.h"

#include "platform/tessel/records/object_kinds.h"

#include "platform/tessel/task_names.h"

namespace bl::reporting {
namespace {

using tessel::cDetectObjectInfo;
namespace object_kind = tessel::object_kind;
namespace object_status = tessel::object_status;

// Valid under one status each: 3 for infected objects, 4 for those not processed. For a clean
// object, ReportClean maps the same 3 and 4 to CleanByZolvet and Unchanged.
constexpr std::uint32_t kInformationalReason = 3;
constexpr std::uint32_t kTimedOutReason = 4;

// Shared by suspicious and infected objects, whose events have the same fields. The detect type is
// cast without a range check, so a number unknown to MalwareTypeEnum is passed on as it is.
template <class Event>
Event MakeDetection(const cDetectObjectInfo& object, const qon::anyptr_t& scanned) {
  Event event;
  event.object = scanned;
  event.detectName = object.m_sDetectName;
  event.danger = object.m_nDangerLevel;
  event.verdict = object.m_nDetectStatus;
  event.malwareType = static_cast<MalwareTypeEnum>(object.m_nDetectType);
  event.recordId = object.m_qwBaseRecordId;
  event.recordRevision = object.m_nBaseRecordRevision;
  event.recordType = object.m_nBaseRecordType;
  return event;
}

}  // namespace

// Several kinds fall together, such as the two boot sectors and the three mail messages. An
// unlisted kind is reported as a file, so a new one needs a case here to be told apart.
ODSObjectTypeEnum ToOdsObjectType(std::uint32_t type) {
  using enum ODSObjectTypeEnum;
  switch (type) {
    case object_kind::kBootSector:
    case object_kind::kOtherBootSector:
      return BootSector;
    case object_kind::kMemory:
      return Memory;
    case object_kind::kProcess:
      return Process;
    case object_kind::kModule:
      return Module;
    case object_kind::kMailMessage:
    case object_kind::kOtherMailMessage1:
    case object_kind::kOtherMailMessage2:
      return MailMessage;
    case object_kind::kMailAttachment:
      return MailAttach;
    case object_kind::kStartupObject:
      return Startup;
    case object_kind::kFolder:
      return Folder;
    case object_kind::kRegistryKey:
      return RegistryKey;
    default:
      return File;
  }
}

// Returns null when there is nothing left to do: another message type, another kind of task, or a
// clean object that is not to be reported. Callers just return then.
const cDetectObjectInfo* ScanObjectReports::TakeUp(qon::RecordRef message,
                                                   std::u16string_view taskType,
                                                   const char* scanner) {
  const qon::SerialId id = message.Type()->serid;
  if (id != cDetectObjectInfo::serid && id != tessel::cDetectObjectInfoEx::serid) return nullptr;
  const auto* object = message.As<cDetectObjectInfo>();
  if (object->m_sTaskType != taskType) return nullptr;
  // Comes after the task type test, so that a message offered to both handlers is counted by the
  // matching one alone.
  const bool isSkipped = CountOkObject(*object);
  QON_TRACE(m_road.Tracer(), 700) << (isSkipped ? "Skipping " : "Processing ") << scanner
                                  << " cDetectObjectInfo: " << object->m_sObjectName << ", "
                                  << object->m_nObjectStatus;
  return isSkipped ? nullptr : object;
}

// Counts a clean object whether or not it is reported. True means that it can be dropped after
// counting, which is so when non-critical events are not reported.
bool ScanObjectReports::CountOkObject(const cDetectObjectInfo& object) {
  if (object.m_nObjectStatus != object_status::kClean) return false;
  m_cleanObjects.CountOkObject(object);
  return !m_reportsNonCritical;
}

void ScanObjectReports::OnOdsDetectObject(qon::RecordRef message) {
  const auto* object = TakeUp(message, tessel::task_type::kOds, "ODS");
  if (!object) return;
  const OnDemandScanObject scanned{ToOdsObjectType(object->m_nObjectType), object->m_sObjectName};
  DispatchDetectObject(*object, qon::anyptr_t(scanned));
}

void ScanObjectReports::OnOasDetectObject(qon::RecordRef message) {
  const auto* object = TakeUp(message, tessel::task_type::kOas, "OAS");
  if (!object) return;
  OnAccessScanObject scanned{.objectPath = object->m_sObjectName};
  const auto processId = static_cast<std::uint64_t>(object->m_nPid);
  // Just the extended message names the actor. A basic one takes the else branch, and its pid is
  // reported without asking whether the process is known.
  if (const auto* extended = message.As<tessel::cDetectObjectInfoEx>()) {
    scanned.imagePath = extended->actorImagePath;
    // With actorProcessId 0 and m_nPid 1234, the actor is 1234.
    const std::uint64_t actor = extended->actorProcessId ? extended->actorProcessId : processId;
    // A known actor is reported by id. An unknown one is reported by its image path alone, and
    // with an empty path too the whole report is dropped. When both ids are 0, the report goes on
    // without a process id.
    if (actor != 0 && m_road.IsProcessKnown(actor)) {
      scanned.processId = actor;
    } else if (actor != 0 && scanned.imagePath.empty()) {
      QON_TRACE(m_road.Tracer(), 300)
          << "Failed to process OAS cDetectObjectInfo: empty actor image path, report skipped";
      return;
    }
  } else {
    scanned.processId = processId;
  }
  DispatchDetectObject(*object, qon::anyptr_t(scanned));
}

void ScanObjectReports::DispatchDetectObject(const cDetectObjectInfo& object,
                                             const qon::anyptr_t& scanned) {
  const ReportTaskInfo task = TaskOf(object);
  switch (object.m_nObjectStatus) {
    case object_status::kClean:
      return ReportClean(object, scanned);
    case object_status::kNotProcessed:
      return ReportSkipped(object, scanned);
    case object_status::kArchive: {
      ArchiveObjectFoundEvent event;
      event.object = scanned;
      // For archives and packed objects the detect name holds the name of the archiver or packer.
      event.archiverName = object.m_sDetectName;
      return m_road.AddReport(task, event);
    }
    case object_status::kPacked: {
      PackedObjectFoundEvent event;
      event.object = scanned;
      event.packerName = object.m_sDetectName;
      return m_road.AddReport(task, event);
    }
    case object_status::kSuspicious:
      return m_road.AddReport(task, MakeDetection<SuspiciousObjectFoundEvent>(object, scanned));
    case object_status::kInfected: {
      // Other detections arrive as events of the anti-malware component.
      if (object.m_nDetectNotCuredReason != kInformationalReason) return;
      auto event = MakeDetection<InfectedObjectFoundEvent>(object, scanned);
      // Replaces the level that MakeDetection has copied. CountFound leaves objects of danger 8
      // out of the threats, so such a detection counts as scanned, and as a vulnerability if it is
      // one.
      event.danger = 8;
      return m_road.AddReport(task, event);
    }
    default:
      ReportScanFailed(object, scanned);
  }
}

void ScanObjectReports::ReportClean(const cDetectObjectInfo& object, const qon::anyptr_t& scanned) {
  using enum AntimalwareCleanDecisionReasonEnum;
  CleanObjectFoundEvent event;
  event.object = scanned;
  switch (object.m_nDetectNotCuredReason) {
    // Reasons 1 and 5 are reported with decisionReason left at its default. A number without a
    // case is traced and gives no report at all.
    case 1:
    case 5:
      break;
    case 2:
      event.decisionReason = CleanByVaskor;
      break;
    case 3:
      event.decisionReason = CleanByZolvet;
      break;
    case 4:
      event.decisionReason = Unchanged;
      break;
    default:
      QON_TRACE(m_road.Tracer(), 300)
          << "Failed to map OKREASON = " << object.m_nDetectNotCuredReason << " to clean_reason";
      return;
  }
  m_road.AddReport(TaskOf(object), event);
}

void ScanObjectReports::ReportSkipped(const cDetectObjectInfo& object,
                                      const qon::anyptr_t& scanned) {
  using enum AntimalwareSkipReasonEnum;
  static constexpr std::pair<std::uint32_t, AntimalwareSkipReasonEnum> kReasons[] = {
      {1, ExcludedBySize},
      {2, ExcludedByType},
      {3, ExcludedByMask},
      {7, SkipedByUser},
      {10, AlreadyScanned}};
  QON_TRACE(m_road.Tracer(), 700) << "OBJSTATUS_NOTPROCESSED received";
  for (const auto& [reason, reported] : kReasons) {
    if (reason != object.m_nDetectNotCuredReason) continue;
    ObjectSkippedEvent event;
    event.object = scanned;
    event.skipReason = reported;
    return m_road.AddReport(TaskOf(object), event);
  }
  QON_TRACE(m_road.Tracer(), 300) << "Failed to map NPREASON = " << object.m_nDetectNotCuredReason
                                  << " to skip_reason";
  // Reasons missing from the table get a second chance as failures. Reason 4 is traced as unmapped
  // and then reported as TimedOut, while reason 5, for example, ends in ReportScanFailed without a
  // report.
  ReportScanFailed(object, scanned);
}

void ScanObjectReports::ReportScanFailed(const cDetectObjectInfo& object,
                                         const qon::anyptr_t& scanned) {
  using enum AntimalwareScanFailureReasonEnum;
  ObjectScanFailedEvent event;
  event.object = scanned;
  switch (object.m_nObjectStatus) {
    case object_status::kNotScanned:
    case object_status::kFailed:
    case object_status::kCancelled:
      event.failureReason = Other;
      break;
    case object_status::kCorrupted:
      event.failureReason = Corrupted;
      break;
    case object_status::kPasswordProtected:
      event.failureReason = PasswordProtected;
      break;
    case object_status::kNoMemory:
      event.failureReason = NoMemory;
      break;
    case object_status::kNotProcessed:
      // Reached through ReportSkipped when its table has no entry for the reason.
      if (object.m_nDetectNotCuredReason != kTimedOutReason) return;
      event.failureReason = TimedOut;
      break;
    // A status unknown here too is dropped without a report or a trace.
    default:
      return;
  }
  m_road.AddReport(TaskOf(object), event);
}

}  // namespace bl::reporting
