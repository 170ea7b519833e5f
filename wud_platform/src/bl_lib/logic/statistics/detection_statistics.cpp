#include "detection_statistics.h"

#include "common/unix_time.h"
#include "object_texts.h"
#include "platform/product/bases.h"
#include "platform/tessel/messages.h"
#include "platform/tessel/records/object_kinds.h"
#include "platform/tessel/task_manager.h"
#include "qon/datetime.h"
#include "qon/exception.h"
#include "qon/system.h"
#include "qon/trace.h"
#include "qon/utf.h"

namespace bl {
namespace {

using qon::QON_SUCCEEDED;
using tessel::cDetectObjectInfo;
namespace profile = tessel::profile;

// What the receivers know scans by.
struct ScanAction {
  std::u16string_view taskName;
  std::int32_t id;
};
constexpr std::int32_t kNoAction = -1, kObjectsScanAction = 6;
constexpr ScanAction kScanActions[] = {
    {profile::kIdleScan, 0},           {profile::kQuickScan, 1},
    {profile::kActiveDisinfection, 2}, {profile::kFullScan, 4},
    {profile::kStartupScan, 5},        {profile::kObjectsScan, kObjectsScanAction},
    {profile::kVulnerabilityScan, 7}};

// The records of detections count seconds since 1970.
std::uint64_t ToDetectTime(std::uint32_t seconds) {
  return UnixSecondsToDatetime(static_cast<std::int32_t>(seconds)).value;
}

bool IsBlockedWebAddress(const DetectEvent& event) {
  constexpr std::uint32_t kMalware = 3;
  return event.web && event.object.m_nObjectType == tessel::object_kind::kUrl &&
         event.object.m_nDetectType == kMalware &&
         event.object.m_sTaskType == tessel::task_type::kHttpScan;
}

}  // namespace

DetectionStatistics::DetectionStatistics(LogicEnvironment& environment, qon::ITracer* tracer,
                                         std::shared_ptr<const StatisticsSender> sender)
    : m_environment(environment),
      m_tracer(tracer),
      m_sender(std::move(sender)),
      m_objects(environment.GetServiceLocator(), tracer) {}

void DetectionStatistics::FindServices() {
  m_objects.FindServices();
  const qon::result_t result =
      qon::GetInterface(m_environment.GetServiceLocator(), m_filePathCoder);
  if (QON_SUCCEEDED(result)) return;
  QON_TRACE(m_tracer, 300) << "Failed to init file path coder, err = " << qon::Hex(result);
}

void DetectionStatistics::OnObjectDetected(std::uint32_t messageClass, const DetectEvent& event,
                                           tessel::Object* messageObject) const {
  const cDetectObjectInfo& object = event.object;
  QON_TRACE(m_tracer, 500) << "Received event: object detected msgClsId = "
                           << qon::Hex(messageClass) << " taskType = " << object.m_sTaskType << ' '
                           << object.m_sTaskName;
  QON_TRACE(m_tracer, 700) << "DetectObjectInfo: base_rec_id = " << object.m_qwBaseRecordId
                           << " base_rec_revision = " << object.m_nBaseRecordRevision
                           << " base_rec_type = " << object.m_nBaseRecordType;
  if (!ShouldSendDetect(messageClass, event)) {
    QON_TRACE(m_tracer, 500) << "Event has been ignored";
    return;
  }
  SendThreat(object.m_sTaskType, MakeThreatStatisticsInfo(event, messageObject));
}

bool DetectionStatistics::HasTransport(const std::u16string& taskType) const {
  if (HasDetectSender(taskType)) return true;
  QON_TRACE(m_tracer, 700) << "Transport isn't ready for task type: " << taskType;
  return false;
}

bool DetectionStatistics::ShouldSendDetect(std::uint32_t messageClass,
                                           const DetectEvent& event) const {
  constexpr std::uint32_t kSilentDetect = 6;
  using tessel::object_status::kInfected, tessel::object_status::kSuspicious;
  const cDetectObjectInfo& object = event.object;
  if (!HasTransport(object.m_sTaskType)) return false;
  if (messageClass != tessel::kImportantEventsClass && messageClass != tessel::kObjectEventsClass) {
    QON_TRACE(m_tracer, 700) << "Detect is skipped by msgClsId = " << qon::Hex(messageClass);
    return false;
  }
  if (object.m_nDetectStatus != kSilentDetect && object.m_nObjectStatus != kInfected &&
      object.m_nObjectStatus != kSuspicious) {
    QON_TRACE(m_tracer, 700) << "Detect is skipped by detect status = " << object.m_nDetectStatus;
    return false;
  }
  if (object.m_nObjectFlags & cDetectObjectInfo::kDuplicate) {
    QON_TRACE(m_tracer, 700) << "Detect is skipped as duplicate";
    return false;
  }
  if (object.m_sTaskType == tessel::task_type::kScriptScan &&
      IsLocalFilePath(object.m_sObjectName)) {
    QON_TRACE(m_tracer, 700) << "Object is skipped as sc-detected local script";
    return false;
  }
  return !IsBlockedWebAddress(event);
}

void DetectionStatistics::OnObjectActionRequested(std::uint32_t messageClass,
                                                  const DetectEvent& event) const {
  const cDetectObjectInfo& object = event.object;
  QON_TRACE(m_tracer, 700) << "Received event: object action requested (task type: "
                           << object.m_sTaskType << ") " << object.m_sTaskName;
  if (!ShouldSendAction(messageClass, event)) {
    QON_TRACE(m_tracer, 700) << "Event has been ignored";
    return;
  }
  SendThreat(object.m_sTaskType, MakeThreatStatisticsInfo(event, nullptr));
}

bool DetectionStatistics::ShouldSendAction(std::uint32_t messageClass,
                                           const DetectEvent& event) const {
  if (!HasTransport(event.object.m_sTaskType) || IsBlockedWebAddress(event)) return false;
  if (event.web) {
    return (event.web->webAction == 0x20 && event.web->webVerdict == 0x21) ||
           (event.web->webAction == 0x10 && event.web->webVerdict == 0x22);
  }
  return messageClass == tessel::kImportantEventsClass && ShouldSendDetect(messageClass, event);
}

void DetectionStatistics::OnIdsEvent(std::uint32_t messageClass,
                                     const tessel::cNetworkAttackInfo& attack) const {
  constexpr std::uint32_t kAttack = 50;
  QON_TRACE(m_tracer, 700) << "Received event: IDS event (task type: " << attack.m_sTaskType << ')';
  const bool isToBeSent = HasTransport(attack.m_sTaskType) &&
                          messageClass == tessel::kImportantEventsClass &&
                          attack.m_sTaskType == tessel::task_type::kNetworkAttackBlocker &&
                          (attack.state == 4 || attack.state == 6);
  if (!isToBeSent) {
    QON_TRACE(m_tracer, 700) << "Event has been ignored";
    return;
  }
  ThreatStatisticsInfo threat;
  threat.detectTime = ToDetectTime(attack.time);
  threat.objectKind = kAttack;
  threat.detectStatus = attack.attackId;
  threat.verdictStatus = tessel::object_status::kInfected;
  threat.verdictName = attack.description;
  threat.localPort = attack.localPort;
  threat.protocol = attack.protocol;
  threat.objectName = qon::FromUtf8(attack.address.ToText());
  SendThreat(attack.m_sTaskType, threat);
}

ThreatStatisticsInfo DetectionStatistics::MakeThreatStatisticsInfo(
    const DetectEvent& event, tessel::Object* messageObject) const {
  const cDetectObjectInfo& object = event.object;
  ThreatStatisticsInfo threat;
  threat.detectTime = ToDetectTime(object.m_nDetectTime);
  threat.verdictName = object.m_sDetectName;
  threat.lastBaseUpdateTime = GetLastBaseUpdateTime();
  threat.objectKind = object.m_nDetectType;
  threat.detectStatus = threat.statusCode = object.m_nDetectStatus;
  threat.verdictStatus = object.m_nObjectStatus;
  threat.baseRecordId = object.m_qwBaseRecordId;
  threat.baseRecordRevision = object.m_nBaseRecordRevision;
  threat.baseRecordType = object.m_nBaseRecordType;
  threat.actionId = GetActionId(object);
  FillObject(m_objects.GatherObjectInformation(event, messageObject), threat);
  FillApplication(object.m_nPid, threat);
  return threat;
}

void DetectionStatistics::FillObject(const ObjectInfo& object, ThreatStatisticsInfo& threat) const {
  threat.objectSize = object.size;
  threat.objectIndex = object.index;
  threat.fileType = object.fileType;
  threat.mimeFileName = object.mimeFileName;
  threat.referer = object.referer;
  threat.hostAddress = qon::ToUtf8(object.hostAddress);
  threat.objectMd5 = object.md5;
  threat.objectSha256 = object.sha256;
  threat.ioFormatId = object.ioFormatId;
  if (object.isWeb) {
    threat.objectName = (object.isInMemory ? u"seg:" : u"") + object.name;
    return;
  }
  threat.objectName = std::u16string(FileNameOf(object.name));
  if (!m_filePathCoder) return;
  const qon::result_t result =
      m_filePathCoder->CodePath(object.name, threat.codedPath, threat.pathKind);
  if (QON_SUCCEEDED(result)) return;
  QON_TRACE(m_tracer, 300) << "CrackFilePath failed: " << qon::Hex(result);
  QON_TRACE(m_tracer, 500) << "Failed to crack object path, err = " << qon::Hex(result);
  threat.objectName = object.name;
  threat.codedPath.clear();
  threat.pathKind = 0;
}

void DetectionStatistics::FillApplication(std::int64_t processId,
                                          ThreatStatisticsInfo& threat) const {
  ApplicationInfo application;
  const qon::result_t result = m_objects.QueryApplicationInfo(processId, application);
  if (!QON_SUCCEEDED(result)) {
    QON_TRACE(m_tracer, 500) << "Failed to query application info, err = " << qon::Hex(result);
  }
  threat.applicationFileName = application.fileName;
  threat.applicationSize = application.size;
  threat.applicationMd5 = application.md5;
}

std::uint64_t DetectionStatistics::GetLastBaseUpdateTime() const {
  const auto bases =
      qon::TryGetInterface<product::IDatabasesInfo>(m_environment.GetServiceLocator());
  product::DatabasesInfo info;
  const bool isKnown = bases && QON_SUCCEEDED(bases->GetInfo(info)) && info.releaseTime != 0;
  return isKnown ? qon::FileTimeToDatetime(info.releaseTime).value : 0;
}

// A task that was started for one occasion may have another name than its profile.
std::int32_t DetectionStatistics::GetActionId(const cDetectObjectInfo& object) const {
  const std::int32_t id = FindActionId(object.m_sTaskName);
  if (id != kNoAction || object.m_nTaskId == tessel::kNoTask) return id;
  tessel::cProfileBase task;
  const qon::result_t result = m_environment.GetTM().GetTaskInfo(object.m_nTaskId, task);
  if (QON_SUCCEEDED(result)) return FindActionId(task.name);
  QON_TRACE(m_tracer, 300) << "Failed to get task info by taskid, err = " << qon::Hex(result);
  return kNoAction;
}

std::int32_t DetectionStatistics::FindActionId(const std::u16string& taskName) const {
  for (const ScanAction& action : kScanActions) {
    if (action.taskName == taskName) return action.id;
  }
  const std::u16string_view objectsScan = profile::kObjectsScan;
  if (taskName.find(objectsScan) != taskName.npos) return kObjectsScanAction;
  QON_TRACE(m_tracer, 700) << "Can not match profile name " << taskName << " to action id";
  return kNoAction;
}

void DetectionStatistics::SendThreat(const std::u16string& taskType,
                                     const ThreatStatisticsInfo& threat) const {
  constexpr const char* kEvent = "threat";
  const qon::result_t result = m_sender->SendDetectStatistics(taskType, threat);
  if (QON_SUCCEEDED(result)) {
    QON_TRACE(m_tracer, 500) << "Event ( " << kEvent << ") has been sent via NYQ transport";
  } else if (result == qon::eNotSupported) {
    QON_TRACE(m_tracer, 500) << "Event ( " << kEvent << ") can't be sent via NYQ transport";
  } else {
    QON_TRACE(m_tracer, 300) << "Failed to send event ( " << kEvent
                             << ") via NYQ transport, err = " << qon::Hex(result);
  }
}

}  // namespace bl
