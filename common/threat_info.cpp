#include "common/threat_info.h"

#include <algorithm>

#include "platform/qon/stream.h"
#include "platform/tessel/property.h"
#include "platform/tessel/records/detections.h"
#include "platform/tessel/records/object_kinds.h"
#include "platform/tessel/task_manager.h"
#include "qon/exception.h"
#include "qon/tessel_result.h"
#include "qon/text.h"
#include "qon/trace.h"
#include "wud_platform/bl/interfaces/property_bag.h"
#include "wud_platform/bl/module_tracer.h"
#include "wud_platform/bl/retried_step.h"

namespace bl {
namespace {

using product::IThreatContext;
using qon::result_t;
namespace property = product::threat_property_id;

constexpr const char* kSource = "common\\threat_info";
constexpr result_t eWrongPropertyType = qon::Code(0x80000187);
// The user interface in whose name a task is started; all ones for none.
constexpr tessel::PropertyId kRequestingUserInterface = 0x2050100E;

qon::objptr_t<qon::IObject> GetSource(IThreatContext& context) {
  qon::objptr_t<qon::IObject> source;
  return qon::QON_SUCCEEDED(context.GetThreatSource(source.Ref())) ? source : nullptr;
}

std::uint32_t ReadNumber(IThreatContext& context, std::uint32_t id, std::uint32_t value) {
  if (const auto source = GetSource(context)) GetThreatProperty(*source, id, value);
  return value;
}

template <class T>
void ReadRecordProperty(qon::IObject& source, std::uint32_t id, const char* name, T& out) {
  const result_t result = GetThreatProperty(source, id, out);
  if (result == qon::sOk) return;
  QON_TRACE(ModuleTracer(), 800) << "bl\tCan't get avengine::VerdictPropertyId::" << name
                                 << ", res = " << qon::Hex(result);
}

// Which record of the databases has detected the object.
void FillBaseRecordInfo(qon::IObject& source, tessel::cDetectObjectInfo& record) {
  ReadRecordProperty(source, property::kRecordId, "RecordId", record.m_qwBaseRecordId);
  ReadRecordProperty(source, property::kRecordVersion, "RecordVersion",
                     record.m_nBaseRecordRevision);
  ReadRecordProperty(source, property::kRecordType, "RecordType", record.m_nBaseRecordType);
  QON_TRACE(ModuleTracer(), 700) << "bl\tFillBaseRecordInfo: record_id = "
                                 << record.m_qwBaseRecordId
                                 << ", record_revision = " << record.m_nBaseRecordRevision
                                 << ", record_type = " << record.m_nBaseRecordType;
}

void FillMd5(qon::IObject& source, tessel::cDetectObjectInfo& record) {
  qon::Blob md5;
  const result_t result = GetThreatProperty(source, property::kMd5, md5);
  if (result != qon::sOk) {
    QON_TRACE(ModuleTracer(), 500)
        << "bl\tFailed getting MD5 from IThreatInfo: " << qon::Hex(result);
    return;
  }
  std::copy_n(md5.begin(), std::min(md5.size(), record.m_abMD5.size()), record.m_abMD5.begin());
}

result_t GetDataSize(qon::IObject& source, std::uint64_t& size) {
  qon::objptr_t<qon::IObject> data;
  const result_t result = GetThreatProperty(source, property::kDataStream, data);
  if (result != qon::sOk) return result;
  if (!data) return qon::eNotFound;
  qon::objptr_t<qon::IStream> stream;
  const result_t queried = data->QueryInterface(qon::IStream::iid, stream.RefVoid());
  return qon::QON_SUCCEEDED(queried) ? stream->GetSize(&size) : queried;
}

void FillSize(qon::IObject& source, tessel::cDetectObjectInfo& record) {
  std::uint64_t size = 0;
  const result_t result = GetDataSize(source, size);
  if (qon::QON_SUCCEEDED(result)) {
    record.m_qwObjectSize = size;
  } else {
    QON_TRACE(ModuleTracer(), 500)
        << "bl\tFailed getting object size from IThreatInfo: " << qon::Hex(result);
  }
}

bool HasProperties(qon::IObject& source) {
  qon::objptr_t<IPropertyBag> properties;
  return qon::QON_SUCCEEDED(source.QueryInterface(IPropertyBag::iid, properties.RefVoid()));
}

result_t FillProcessId(IThreatContext& context, tessel::TesselStruct161600& header) {
  std::uint32_t id = 0;
  const result_t result = context.GetProcessId(id);
  if (!qon::QON_SUCCEEDED(result) && result != qon::eNotFound) {
    QON_TRACE(ModuleTracer(), 300) << "bl\tFillTaskHeader: Failed to get pid";
    return result;
  }
  header.m_nPid = result == qon::eNotFound ? 0 : static_cast<std::int32_t>(id);
  return qon::sOk;
}

}  // namespace

std::uint32_t ToRecordObjectType(std::uint32_t objectType) {
  switch (objectType) {
    case tessel::object_kind::kBootSector:
    case tessel::object_kind::kOtherBootSector:
    case tessel::object_kind::kProcess:
    case tessel::object_kind::kModule:
    case tessel::object_kind::kScript:
    case tessel::object_kind::kOtherMailMessage2:
    case tessel::object_kind::kMailAttachment:
    case tessel::object_kind::kStartupObject:
    case tessel::object_kind::kFolder:
    case tessel::object_kind::kUrl:
      return objectType;
    default:
      return 0;
  }
}

std::uint32_t DetectStatusToObjectStatus(std::uint32_t detectStatus) {
  using namespace tessel::object_status;
  constexpr std::uint32_t kObjectStatus[] = {kNone,       kInfected, kSuspicious, kSuspicious,
                                             kSuspicious, kNone,     kInfected,   kClean};
  return detectStatus < std::size(kObjectStatus) ? kObjectStatus[detectStatus] : 0;
}

result_t GetThreatProperty(qon::IObject& source, std::uint32_t id, qon::variant_t& value) {
  qon::objptr_t<IPropertyBag> properties;
  const result_t result = source.QueryInterface(IPropertyBag::iid, properties.RefVoid());
  return qon::QON_SUCCEEDED(result) ? properties->Get(id, value) : result;
}

result_t GetThreatTaskId(qon::IObject& source, std::uint32_t& id) {
  qon::variant_t value;
  if (GetThreatProperty(source, property::kTaskId, value) != qon::sOk) return qon::eNotFound;
  const auto* number = value.GetIf<std::uint32_t>();
  if (!number) return eWrongPropertyType;
  id = *number;
  return qon::sOk;
}

result_t GetContextTaskId(IThreatContext& context, std::uint32_t& id) {
  const auto tracer = ModuleTracer();
  qon::objptr_t<qon::IObject> source;
  const result_t found =
      qon::TraceFailedResult(tracer.Get(), kSource, 22, "context->GetThreatSource(source.Ref())",
                             context.GetThreatSource(source.Ref()));
  if (!qon::QON_SUCCEEDED(found)) return found;
  if (!source) return qon::eNotFound;
  return qon::TraceFailedResult(tracer.Get(), kSource, 23, "GetTesselTaskID(source, taskId)",
                                GetThreatTaskId(*source, id));
}

std::u16string GetTaskType(qon::ITracer* tracer, tessel::ITaskManager& tasks,
                           std::uint32_t taskId) {
  tessel::cProfileBase task;
  if (!qon::QON_SUCCEEDED(tasks.GetTaskInfo(taskId, task))) {
    QON_TRACE(tracer, 300) << "Failed to get profile for task id " << taskId;
    return {};
  }
  QON_TRACE(tracer, 600) << "GetTaskType: profile name " << task.name << ", type " << task.type
                         << ", taskid " << taskId;
  return task.type;
}

bool IsTaskSource(IThreatContext& context) {
  return ReadNumber(context, property::kSourceKind, 0) == product::kTaskSource;
}

std::uint32_t GetNotCuredReason(IThreatContext& context) {
  return ReadNumber(context, property::kNotCuredReason,
                    static_cast<std::uint32_t>(product::NotCuredReason::kNone));
}

std::uint64_t GetThreatId(IThreatContext& context) {
  const auto source = GetSource(context);
  qon::objptr_t<qon::IObject> threat;
  if (source) GetThreatProperty(*source, property::kThreat, threat);
  std::uint64_t id = 0;
  // The object has this one interface, which has no id to ask for.
  if (threat) static_cast<product::IStoredThreat&>(*threat).GetId(id);
  return id;
}

std::uint32_t GetProcessIdOrZero(IThreatContext& context) {
  std::uint32_t id = 0;
  return qon::QON_SUCCEEDED(context.GetProcessId(id)) ? id : 0;
}

result_t FillTaskHeader(IThreatContext& context, tessel::ITaskManager& tasks,
                        tessel::TesselStruct161600& header) {
  const result_t known = GetContextTaskId(context, header.m_nTaskId);
  if (!qon::QON_SUCCEEDED(known)) return known;
  const auto tracer = ModuleTracer();
  if (header.m_nTaskId == product::kAntimalwareService) {
    QON_TRACE(tracer, 700) << "bl\tContext has not valid task id, because source is service";
    return qon::sFalse;
  }
  tessel::cProfileBase task;
  const result_t error = tasks.GetTaskInfo(header.m_nTaskId, task);
  const result_t result = ts_qon::TesselErrorToQonResult(error);
  if (!qon::QON_SUCCEEDED(result)) {
    QON_TRACE(tracer, 300) << "bl\tFillTaskHeader: Failed to get info for task id "
                           << header.m_nTaskId << ", err = " << qon::Hex(error);
    return result;
  }
  QON_TRACE(tracer, 700) << "bl\tFillTaskHeader: Task ID " << header.m_nTaskId << ", task type "
                         << task.type << ", task name: " << task.name;
  header.m_sTaskType = task.type;
  header.m_sTaskName = task.name;
  return FillProcessId(context, header);
}

void FillObject(const product::ObjectInfo& object, tessel::cDetectObjectInfo& record) {
  record.m_sObjectName = object.name;
  record.m_nObjectType = ToRecordObjectType(object.type);
}

void FillVerdict(const product::VerdictInfo& verdict, tessel::cDetectObjectInfo& record) {
  record.m_sDetectName = qon::string_cast<std::u16string>(std::string_view(verdict.threatName));
  record.m_nDetectType = verdict.detectType;
  record.m_nDetectStatus = verdict.detectStatus;
  record.m_nDangerLevel = verdict.dangerLevel;
  record.m_nVerdictCode1 = verdict.verdictCode1;
  record.m_nObjectStatus = DetectStatusToObjectStatus(verdict.detectStatus);
  record.m_aVerdictCategories = verdict.categories;
}

result_t Context2DetectObjectInfo(IThreatContext& context, tessel::cDetectObjectInfo& record) {
  const auto tracer = ModuleTracer();
  product::ObjectInfo object;
  result_t result = context.GetObjectInfo(object);
  if (!qon::TraceFailedCheck(tracer.Get(), kSource, 110, "rc != qon::eFail",
                             result != qon::eUnspecified) ||
      !qon::QON_SUCCEEDED(qon::TraceFailedResult(tracer.Get(), kSource, 111, "rc", result))) {
    return result;
  }
  FillObject(object, record);

  product::VerdictInfo verdict;
  result =
      qon::TraceFailedResult(tracer.Get(), kSource, 116, "context->GetVerdictInfo(verdictInfo)",
                             context.GetVerdictInfo(verdict), "GetVerdictInfo failed");
  if (!qon::QON_SUCCEEDED(result)) return result;
  FillVerdict(verdict, record);

  record.m_nDetectNotCuredReason = GetNotCuredReason(context);
  const auto source = GetSource(context);
  if (source && HasProperties(*source)) {
    FillBaseRecordInfo(*source, record);
    FillMd5(*source, record);
    FillSize(*source, record);
  }
  return qon::sOk;
}

result_t Context2InfectedObjectInfo(IThreatContext& context, tessel::cInfectedObjectInfo& record) {
  const result_t result =
      qon::TraceFailedResult(ModuleTracer().Get(), kSource, 182,
                             "Context2DetectObjectInfo(context, infectedObjInfo, associatedIo)",
                             Context2DetectObjectInfo(context, record));
  if (!qon::QON_SUCCEEDED(result)) return result;
  record.m_sInfectedObjectName = record.m_sObjectName;
  record.m_nNotCuredReason = record.m_nDetectNotCuredReason;
  record.m_qwThreatId = GetThreatId(context);
  return qon::sOk;
}

bool IsCommandLineStart(const tessel::cPreprocessStartTaskParams& parameters) {
  std::uint64_t userInterface = 0;
  return !parameters.isScheduled && parameters.requester &&
         qon::QON_SUCCEEDED(
             tessel::GetValue(*parameters.requester, kRequestingUserInterface, userInterface)) &&
         userInterface == ~std::uint64_t{0};
}

}  // namespace bl
