#include "reporting/intake/scan_object_reports.h"

#include "platform/tessel/task_names.h"

namespace bl::reporting {
namespace {

using tessel::cDetectObjectInfo;

enum ObjectStatus : std::uint32_t {
  kClean = 1,
  kInfected = 2,
  kSuspicious = 4,
  kArchive = 5,
  kPacked = 6,
  kNotProcessed = 0x11,
};
constexpr std::uint32_t kInformationalReason = 3;
constexpr std::uint32_t kTimedOutReason = 4;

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

ODSObjectTypeEnum ToOdsObjectType(std::uint32_t type) {
  using enum ODSObjectTypeEnum;
  switch (type) {
    case 0x2001:
    case 0x2002:
      return BootSector;
    case 0x3001:
      return Memory;
    case 0x5001:
      return Process;
    case 0x5002:
      return Module;
    case 0x6000:
    case 0x6001:
    case 0x6002:
      return MailMessage;
    case 0x6003:
      return MailAttach;
    case 0x10001:
      return Startup;
    case 0x10002:
      return Folder;
    case 0x1000A:
      return RegistryKey;
    default:
      return File;
  }
}

const cDetectObjectInfo* ScanObjectReports::TakeUp(qon::RecordRef message,
                                                   std::u16string_view taskType,
                                                   const char* scanner) {
  const qon::SerialId id = message.Type()->serid;
  if (id != cDetectObjectInfo::serid && id != tessel::cDetectObjectInfoEx::serid) return nullptr;
  const auto* object = message.As<cDetectObjectInfo>();
  if (object->m_sTaskType != taskType) return nullptr;
  const bool isSkipped = CountOkObject(*object);
  QON_TRACE(m_road.Tracer(), 700) << (isSkipped ? "Skipping " : "Processing ") << scanner
                                  << " cDetectObjectInfo: " << object->m_sObjectName << ", "
                                  << object->m_nObjectStatus;
  return isSkipped ? nullptr : object;
}

bool ScanObjectReports::CountOkObject(const cDetectObjectInfo& object) {
  if (object.m_nObjectStatus != kClean) return false;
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
  if (const auto* extended = message.As<tessel::cDetectObjectInfoEx>()) {
    scanned.imagePath = extended->actorImagePath;
    const std::uint64_t actor = extended->actorProcessId ? extended->actorProcessId : processId;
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
  if (ReportClean(object, scanned) || ReportSkipped(object, scanned)) return;
  const ReportTaskInfo task = TaskOf(object);
  switch (object.m_nObjectStatus) {
    case kArchive: {
      ArchiveObjectFoundEvent event;
      event.object = scanned;
      event.archiverName = object.m_sDetectName;
      return m_road.AddReport(task, event);
    }
    case kPacked: {
      PackedObjectFoundEvent event;
      event.object = scanned;
      event.packerName = object.m_sDetectName;
      return m_road.AddReport(task, event);
    }
    case kSuspicious:
      return m_road.AddReport(task, MakeDetection<SuspiciousObjectFoundEvent>(object, scanned));
    case kInfected: {
      // Other detections arrive as events of the anti-malware component.
      if (object.m_nDetectNotCuredReason != kInformationalReason) return;
      auto event = MakeDetection<InfectedObjectFoundEvent>(object, scanned);
      event.danger = 8;
      return m_road.AddReport(task, event);
    }
    default:
      ReportScanFailed(object, scanned);
  }
}

bool ScanObjectReports::ReportClean(const cDetectObjectInfo& object, const qon::anyptr_t& scanned) {
  using enum AntimalwareCleanDecisionReasonEnum;
  if (object.m_nObjectStatus != kClean) return false;
  CleanObjectFoundEvent event;
  event.object = scanned;
  switch (object.m_nDetectNotCuredReason) {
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
      return false;
  }
  m_road.AddReport(TaskOf(object), event);
  return true;
}

bool ScanObjectReports::ReportSkipped(const cDetectObjectInfo& object,
                                      const qon::anyptr_t& scanned) {
  using enum AntimalwareSkipReasonEnum;
  static constexpr std::pair<std::uint32_t, AntimalwareSkipReasonEnum> kReasons[] = {
      {1, ExcludedBySize},
      {2, ExcludedByType},
      {3, ExcludedByMask},
      {7, SkipedByUser},
      {10, AlreadyScanned}};
  if (object.m_nObjectStatus != kNotProcessed) return false;
  QON_TRACE(m_road.Tracer(), 700) << "OBJSTATUS_NOTPROCESSED received";
  for (const auto& [reason, reported] : kReasons) {
    if (reason != object.m_nDetectNotCuredReason) continue;
    ObjectSkippedEvent event;
    event.object = scanned;
    event.skipReason = reported;
    m_road.AddReport(TaskOf(object), event);
    return true;
  }
  QON_TRACE(m_road.Tracer(), 300) << "Failed to map NPREASON = " << object.m_nDetectNotCuredReason
                                  << " to skip_reason";
  return false;
}

bool ScanObjectReports::ReportScanFailed(const cDetectObjectInfo& object,
                                         const qon::anyptr_t& scanned) {
  using enum AntimalwareScanFailureReasonEnum;
  ObjectScanFailedEvent event;
  event.object = scanned;
  switch (object.m_nObjectStatus) {
    case 7:
    case 0x12:
    case 0x14:
      event.failureReason = Other;
      break;
    case 8:
      event.failureReason = Corrupted;
      break;
    case 0x13:
      event.failureReason = PasswordProtected;
      break;
    case 0x15:
      event.failureReason = NoMemory;
      break;
    case kNotProcessed:
      if (object.m_nDetectNotCuredReason != kTimedOutReason) return false;
      event.failureReason = TimedOut;
      break;
    default:
      return false;
  }
  m_road.AddReport(TaskOf(object), event);
  return true;
}

}  // namespace bl::reporting
