// What the anti-malware component tells of a threat, as the records of the older framework have it.
#pragma once

#include <cstdint>
#include <string>

#include "platform/product/anti_malware.h"
#include "platform/qon/tracer.h"
#include "qon/object.h"
#include "qon/variant.h"

namespace tessel {
struct cDetectObjectInfo;
struct cInfectedObjectInfo;
struct cPreprocessStartTaskParams;
struct ITaskManager;
struct TesselStruct161600;
}  // namespace tessel

namespace bl {

// Types that the records do not know become 0.
std::uint32_t ToRecordObjectType(std::uint32_t objectType);
std::uint32_t DetectStatusToObjectStatus(std::uint32_t detectStatus);

// A property that goes with a threat's source; the query's failure when it has none at all.
qon::result_t GetThreatProperty(qon::IObject& source, std::uint32_t id, qon::variant_t& value);
// The same for a value of one type; "invalid type" when it has another, and `out` stays.
template <class T>
qon::result_t GetThreatProperty(qon::IObject& source, std::uint32_t id, T& out) {
  qon::variant_t value;
  const qon::result_t result = GetThreatProperty(source, id, value);
  if (result != qon::sOk) return result;
  const T* held = value.GetIf<T>();
  if (held) out = *held;
  return held ? qon::sOk : qon::eInvalidType;
}

// The task that has found the threat. Without one the id stays.
qon::result_t GetThreatTaskId(qon::IObject& source, std::uint32_t& id);
qon::result_t GetContextTaskId(product::IThreatContext& context, std::uint32_t& id);
// Empty when the task manager does not know the task.
std::u16string GetTaskType(qon::ITracer* tracer, tessel::ITaskManager& tasks, std::uint32_t taskId);

// These have a default for what the source does not tell.
bool IsTaskSource(product::IThreatContext& context);
std::uint32_t GetNotCuredReason(product::IThreatContext& context);
std::uint64_t GetThreatId(product::IThreatContext& context);
std::uint32_t GetProcessIdOrZero(product::IThreatContext& context);

// Who has found the threat. "False" when it was the anti-malware service itself, which is no task;
// only the id is filled then.
qon::result_t FillTaskHeader(product::IThreatContext& context, tessel::ITaskManager& tasks,
                             tessel::TesselStruct161600& header);
// What was found. The header is left to the caller.
void FillObject(const product::ObjectInfo& object, tessel::cDetectObjectInfo& record);
void FillVerdict(const product::VerdictInfo& verdict, tessel::cDetectObjectInfo& record);
qon::result_t Context2DetectObjectInfo(product::IThreatContext& context,
                                       tessel::cDetectObjectInfo& record);
qon::result_t Context2InfectedObjectInfo(product::IThreatContext& context,
                                         tessel::cInfectedObjectInfo& record);

// Whether a task is started from the command line, not by the scheduler or a user interface.
bool IsCommandLineStart(const tessel::cPreprocessStartTaskParams& parameters);

}  // namespace bl
