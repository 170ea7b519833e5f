/*
 * Turns the events of disinfection, rollback and object processing into records for the reports. A
 * handler checks its context, fills a record from it, adds status, process and task, and hands it
 * on: detections and treatments through Report, which also sends a message, rollbacks and
 * processed objects to the event sink alone. The helpers throw when something needed is missing,
 * so they have to run inside Handle, which turns exceptions into the result code for the caller.
 */
#include "threat_disinfect_events.h"

#include "common/address_credentials.h"
#include "common/serialize_to_string.h"
#include "common/threat_info.h"
#include "platform/tessel/messages.h"
#include "platform/tessel/records/detections.h"
#include "platform/tessel/records/object_kinds.h"
#include "platform/tessel/task_manager.h"
#include "qon/filesystem.h"
#include "wud_platform/bl/logic_constructor.h"

namespace bl {
namespace {

using namespace tessel;
using namespace tessel::object_status;
namespace threat_action = product::threat_action;
using product::IThreatContext;
using product::ObjectInfo;
using product::RollbackActionInfo;

constexpr const char* kSource = "logic\\threat_disinfect_events";
constexpr std::uint32_t kRollbackDanger = 8;

// What becomes of an object when an action on it succeeds or fails.
constexpr struct {
  // Compared as a whole number and not bit by bit, so a combination of actions matches no row.
  std::uint32_t action;
  std::uint32_t success;
  std::uint32_t failure;
} kTreatments[] = {
    {threat_action::kReportOnly, kNotProcessed, kFailed},
    {threat_action::kAllow, kAllowed, kFailed},
    {threat_action::kBlock, kBlocked, kFailed},
    {threat_action::kTerminate, kTerminated, kNotTerminated},
    {threat_action::kCure, kCured, kNotCured},
    {threat_action::kDelete, kDeleted, kNotDeleted},
    {threat_action::kDeleteArchive, kDeleted, kNotDeleted},
    {threat_action::kQuarantine, kQuarantined, kNotQuarantined},
    {threat_action::kRollback, kBackedUp, kFailed},
    {threat_action::kAddToExclusions, kExcluded, kFailed},
    {threat_action::kCureOnReboot, kWillBeCuredOnReboot, kNotCuredOnReboot},
    {threat_action::kDeleteOnReboot, kWillBeDeletedOnReboot, kNotDeletedOnReboot},
    {0x1000, kWillBeTreatedOnReboot, kFailed},
    {threat_action::kSkip, kAllowed, kFailed},
    {threat_action::kCancel, kNotProcessed, kFailed},
    {threat_action::kAdvancedDisinfection, kNone, kNotCured},
    {threat_action::kBackup, kBackedUp, kNotBackedUp},
    {threat_action::kSpecialCure, kNone, kNotCured},
    {0x80000, kNone, kFailed},
};
// OnTreatAction drops a success of this action without a record; a failure goes on to be reported.
constexpr std::uint32_t kUnreportedSuccess = 0x100000;

// For example, kCure gives kCured with a succeeded result and kNotCured with a failed one. An
// action without a row gives 0, and its record is sent all the same.
std::uint32_t GetTreatmentStatus(std::uint32_t action, result_t result) {
  for (const auto& treatment : kTreatments) {
    if (treatment.action != action) continue;
    return qon::QON_SUCCEEDED(result) ? treatment.success : treatment.failure;
  }
  return 0;
}

// Both types together choose the status: object type 2 with action type 3 gives 1029. Not every
// pair has a row; object type 1 has one for action type 4 alone.
constexpr struct {
  std::uint32_t objectType;
  std::uint32_t actionType;
  std::uint32_t status;
} kRollbacks[] = {{0, 0, 11},   {0, 1, 32},   {0, 2, 35},  {0, 3, 32},
                  {1, 4, 1024}, {2, 0, 1028}, {2, 3, 1029}};

// Throws for a pair without a row, which in OnAction means that no record reaches the sink.
std::uint32_t GetRollbackStatus(const RollbackActionInfo& info) {
  for (const auto& rollback : kRollbacks) {
    if (rollback.objectType == info.objectType && rollback.actionType == info.actionType) {
      return rollback.status;
    }
  }
  // Indexed by object type, so the order matters. Type 2 with action 1 ends in "RollbackActionInfo
  // action type 1 for registry"; from type 3 on there is no name, and the number is written
  // instead.
  constexpr const char* kObjects[] = {" for file", " for process", " for registry"};
  const std::string action = " action type " + std::to_string(info.actionType);
  const std::string text =
      info.objectType < std::size(kObjects)
          ? "Unsupported threats_disinfect::RollbackActionInfo" + action + kObjects[info.objectType]
          : "Unsupported threats_disinfect::RollbackActionInfo type " +
                std::to_string(info.objectType) + " and" + action;
  throw qon::CheckFailedException(kSource, 0, qon::FromUtf8(text));
}

std::u16string GetRollbackPath(const RollbackActionInfo& info) {
  // Action types 1 and 2 are told of by the second location and name, all others by the first.
  // Location and name must come from the same side, or the path would mix two objects.
  const bool isSecond = info.actionType == 1 || info.actionType == 2;
  std::u16string path = isSecond ? info.location2 : info.location1;
  qon::filesystem::SetTrailingPathSeparator(path, true);
  return path + (isSecond ? info.name2 : info.name1);
}

// For calls whose failure makes the record worthless: the exception carries the result and leaves
// the handler's body at once.
void Require(result_t result, std::uint32_t line, std::u16string message) {
  if (!qon::QON_SUCCEEDED(result)) {
    throw qon::CheckResultFailedException(kSource, line, result, std::move(message));
  }
}

// Lets the handlers go on with a reference after a single check for null.
IThreatContext& Require(IThreatContext* context, std::uint32_t line, const char16_t* message) {
  if (!context) throw qon::CheckFailedException(kSource, line, message);
  return *context;
}

void SetObject(const ObjectInfo& object, cInfectedObjectInfo& record) {
  FillObject(object, record);
  // Has to follow FillObject, which sets the name that is copied here.
  record.m_sInfectedObjectName = record.m_sObjectName;
}

std::int64_t GetRecordPid(IThreatContext& context) {
  // Goes through 32 signed bits before it is widened, so an id of 0xFFFFFFFC is recorded as -4.
  return static_cast<std::int32_t>(GetProcessIdOrZero(context));
}

}  // namespace

const LogicConstructor kConstructor =
    Constructs<ThreatDisinfectEvents, ILegacyEventSink>(0xB2A78EED);

ThreatDisinfectEvents::ThreatDisinfectEvents(LogicEnvironment& environment,
                                             const qon::objptr_t<ILegacyEventSink>& eventSink)
    : Logic(environment, "ThreatDisinfectEvents"), m_eventSink(eventSink) {}

// Without one of its sources it hears the others.
result_t ThreatDisinfectEvents::FinalConstruct() {
  SubscribeEvents<product::IDisinfectionEventsSource>(this);
  SubscribeEvents<product::IRollbackEventsSource>(this);
  SubscribeEvents<product::IObjectProcessingEventsSource>(this);
  return qon::sOk;
}

// Keeps exceptions from reaching the source of the event: whatever the body throws becomes a
// result code, traced with the text. A body that returns early counts as a success.
template <class Body>
result_t ThreatDisinfectEvents::Handle(const char* text, Body body) const {
  try {
    body();
    return qon::sOk;
  } catch (...) {
    return qon::ManageException(Tracer(), text);
  }
}

// To the reports and to the older framework.
void ThreatDisinfectEvents::Report(qon::RecordRef record) const {
  // The sink and the message get the whole record; only the text for the trace is made from a copy
  // without credentials.
  m_eventSink->Process(0, record);
  QON_TRACE(Tracer(), 700) << "sending report: "
                           << SerializeToString(RecordWithoutCredentials(record).Get());
  Environment().SendMessage(kDetectionClass, kObjectDetected, record);
}

// A threat whose task is not known is reported all the same.
void ThreatDisinfectEvents::FillTask(IThreatContext& context, TesselStruct161600& header) const {
  // Without an id there is nothing to look the type up by, so the type stays as the caller left
  // it.
  if (!qon::QON_SUCCEEDED(GetContextTaskId(context, header.m_nTaskId))) return;
  header.m_sTaskType = GetTaskType(Tracer(), Environment().GetTM(), header.m_nTaskId);
}

result_t ThreatDisinfectEvents::OnDetected(IThreatContext* threat) {
  return Handle("OnDetect: ", [&] {
    IThreatContext& context = Require(threat, 224, u"wrong context");
    cInfectedObjectInfo record;
    // A detection that cannot be converted is not reported at all, neither to the sink nor as a
    // message.
    Require(Context2InfectedObjectInfo(context, record), 226, u"failed to convert");
    QON_TRACE(Tracer(), 700) << "OnDetected: entered";
    FillTaskHeader(context, Environment().GetTM(), record);
    Report(record);
    QON_TRACE(Tracer(), 700) << "OnDetected: done";
  });
}

result_t ThreatDisinfectEvents::OnTreatAction(std::uint32_t action, IThreatContext* threat,
                                              result_t result) {
  // Traced ahead of the checks, so that even an event without a context leaves its action and
  // result behind.
  QON_TRACE(Tracer(), 700) << "OnTreatAction: entered, action = " << qon::Hex(action)
                           << ", resultCode = " << qon::Hex(result);
  return Handle("OnTreatAction", [&] {
    IThreatContext& context = Require(threat, 0, u"wrong context");
    // Comes after the check for null: an event without a context fails even for this action.
    if (action == kUnreportedSuccess && qon::QON_SUCCEEDED(result)) return;
    cInfectedObjectInfo record;
    // What holds for the whole treatment is filled in once; the objects reported below share it.
    FillTreatment(context, record);
    record.m_nObjectStatus = GetTreatmentStatus(action, result);

    qon::objptr_t<product::IObjectsCollection> objects;
    // Having no collection is no error: the threat then stands for one object, which the context
    // itself describes.
    if (qon::QON_SUCCEEDED(
            context.QueryService(product::IObjectsCollection::iid, 0, objects.RefVoid())) &&
        objects) {
      return ReportObjects(*objects, record);
    }
    ObjectInfo object;
    Require(context.GetObjectInfo(object), 89, u"Failed to get ObjectInfo");
    SetObject(object, record);
    Report(record);
  });
}

void ThreatDisinfectEvents::FillTreatment(IThreatContext& context,
                                          cInfectedObjectInfo& record) const {
  // A context that comes from a task is converted in full and gets its task. For any other, only
  // the verdict is taken, and the type is fixed as that of the system watcher.
  if (IsTaskSource(context)) {
    Require(Context2InfectedObjectInfo(context, record), 82, u"Failed to convert");
    FillTask(context, record);
  } else {
    product::VerdictInfo verdict;
    const result_t result = context.GetVerdictInfo(verdict);
    if (qon::QON_SUCCEEDED(result)) {
      FillVerdict(verdict, record);
    } else {
      // A missing verdict is traced and no more, so the treatment is still reported, only without
      // it.
      QON_TRACE(Tracer(), 300) << "GetVerdictInfo failed rc = " << qon::Hex(result);
    }
    record.m_sTaskType = task_type::kSystemWatcher;
  }
  // Set after both branches, so that it replaces whatever process the conversion may have filled
  // in.
  record.m_nPid = GetRecordPid(context);
}

// From the last object to the first. One that cannot be told of does not hold up the others.
void ThreatDisinfectEvents::ReportObjects(product::IObjectsCollection& objects,
                                          cInfectedObjectInfo& record) const {
  std::uint32_t position = 0;
  // A failure here ends the whole event, unlike one inside the loop.
  Require(objects.GetSize(position), 254, u"Failed to get IObjectsCollection size");
  // The size is lowered before each use as an index: 3 objects are read at 2, 1 and 0. For an
  // empty collection the body never runs and nothing is reported.
  while (position-- > 0) {
    // Each object has its own Handle, whose result is dropped on purpose of going on with the
    // next. The record is reused, so SetObject must replace everything that belongs to the object
    // before.
    Handle("OnTreatAction", [&] {
      qon::objptr_t<product::IObjectInfo> info;
      const result_t found = objects.GetObjectInfo(position, info.Ref());
      // A success that brings no object is turned into eNotFound, as the pointer is used right
      // below.
      Require(qon::QON_SUCCEEDED(found) && !info ? qon::eNotFound : found, 264,
              u"Failed to get IObjectInfo at position " + qon::FromUtf8(std::to_string(position)));
      ObjectInfo object;
      Require(info->GetObjectInfo(object), 89, u"Failed to get ObjectInfo");
      SetObject(object, record);
      Report(record);
    });
  }
}

// Leaves only a trace; the record of a treatment is made in OnTreatAction.
result_t ThreatDisinfectEvents::OnTreated(std::uint32_t action, IThreatContext*) {
  QON_TRACE(Tracer(), 700) << "OnTreated: entered, action = " << qon::Hex(action);
  return qon::sOk;
}

result_t ThreatDisinfectEvents::OnUntreated(std::uint32_t action, IThreatContext* threat,
                                            result_t resultCode) {
  QON_TRACE(Tracer(), 700) << "OnUntreated: entered, action = " << qon::Hex(action)
                           << ", resultCode = " << qon::Hex(resultCode);
  return Handle("OnUntreated", [&] {
    IThreatContext& context = Require(threat, 0, u"wrong context");
    // Contexts from elsewhere end here as a success, without a record.
    if (!IsTaskSource(context)) return;
    cInfectedObjectInfo record;
    qon::RequireResult(
        Tracer(), kSource, 306, "Context2InfectedObjectInfo(context, infectedObjInfo)",
        Context2InfectedObjectInfo(context, record), "OnUntreated: failed to convert");
    record.m_nPid = GetRecordPid(context);
    // The same status for every action, in contrast to OnTreatAction, which looks it up.
    record.m_nObjectStatus = kNotCured;
    FillTask(context, record);
    Report(record);
  });
}

result_t ThreatDisinfectEvents::OnStarted(std::uint64_t threatId) {
  QON_TRACE(Tracer(), 700) << "OnStarted: threatID = " << threatId;
  return qon::sOk;
}

result_t ThreatDisinfectEvents::OnAction(IThreatContext* threat, const RollbackActionInfo& action,
                                         result_t result) {
  return Handle("OnAction", [&] {
    IThreatContext& context = Require(threat, 375, u"Context is zero");
    QON_TRACE(Tracer(), 700) << "OnAction: rollback action " << qon::Hex(action.actionType)
                             << " finished with result " << qon::Hex(result);
    // Only actions that succeeded are told of; a failed one leaves its trace and still counts as
    // handled.
    if (!qon::QON_SUCCEEDED(result)) return;
    cDetectObjectInfo record;
    Require(Context2DetectObjectInfo(context, record), 386, u"failed to convert");
    FillTask(context, record);
    record.m_nPid = GetRecordPid(context);
    // From here on the converted record is bent to the rollback: the path is that of the object
    // rolled back and no longer the threat's own, and the name of the detection is cleared. This
    // has to come after the conversion, which would otherwise write over it.
    record.m_sObjectName = GetRollbackPath(action);
    record.m_nObjectStatus = GetRollbackStatus(action);
    record.m_sDetectName.clear();
    record.m_nDangerLevel = kRollbackDanger;
    m_eventSink->Process(0, record);
  });
}

result_t ThreatDisinfectEvents::OnFinished(IThreatContext* threat, std::uint32_t rollbackId,
                                           result_t result) {
  return Handle("OnFinished", [&] {
    IThreatContext& context = Require(threat, 411, u"Context is zero");
    QON_TRACE(Tracer(), 700) << "OnFinished: rollback action " << qon::Hex(rollbackId)
                             << " finished with result " << qon::Hex(result);
    if (!qon::QON_SUCCEEDED(result)) return;
    cDetectObjectInfo record;
    Require(Context2DetectObjectInfo(context, record), 422, u"failed to convert");
    // The task goes into a header of its own because the record uses its type differently: it
    // becomes the detection's name, while the record's own task type is fixed as the system
    // watcher's.
    TesselStruct161600 task;
    FillTask(context, task);
    record.m_sDetectName = task.m_sTaskType;
    record.m_sTaskType = task_type::kSystemWatcher;
    record.m_nPid = GetRecordPid(context);
    record.m_nDangerLevel = kRollbackDanger;
    record.m_nObjectStatus = kRollbackFinished;
    m_eventSink->Process(0, record);
  });
}

result_t ThreatDisinfectEvents::OnProcessObjectDone(std::uint32_t, const ObjectInfo& object,
                                                    bool flag) {
  return Handle("OnProcessObjectDone", [&] {
    QON_TRACE(Tracer(), 700) << "OnProcessObjectDone: entered";
    cDetectObjectInfo record;
    // The flag decides between just two states: true gives kNone, false gives kClean.
    record.m_nObjectStatus = flag ? kNone : kClean;
    FillObject(object, record);
    record.m_sTaskType = task_type::kSystemWatcher;
    // There is no context here, so the record carries neither process nor task id. It is also the
    // one record handed to the sink with a class of its own.
    m_eventSink->Process(0, record, kObjectEventsClass);
  });
}

}  // namespace bl
