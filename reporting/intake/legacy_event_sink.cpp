/*
 * Gathers the product's events for the reports. FinalConstruct connects to the signals and to the
 * four sources wanted from the start; the two of the system watcher follow once its task is ready.
 * Task messages and published events are stripped of credentials and then offered to the report
 * functions, while threat events go through Guard or Transform to the functions that report
 * detections. Most reports leave through m_road, which is also given the way to tell subscribers.
 * UnsubscribeAll ends the subscriptions and the counting of clean objects.
 */
#include "reporting/intake/legacy_event_sink.h"

#include "common/address_credentials.h"
#include "platform/tessel/messages.h"
#include "platform/tessel/records/detections.h"
#include "platform/tessel/records/object_kinds.h"
#include "platform/tessel/records/product_settings.h"
#include "platform/tessel/task_names.h"
#include "qon/text.h"
#include "qon/utf.h"
#include "reporting/intake/detection_reports.h"
#include "reporting/intake/readable_text.h"
#include "reporting/intake/traffic_reports.h"
#include "reporting/intake/updater_reports.h"
#include "reporting/model/records/pupware.h"
#include "reporting/model/records/system_watcher.h"
#include "wud_platform/bl/bl_core.h"
#include "wud_platform/bl/interfaces/notification_ids.h"
#include "wud_platform/bl/interfaces/product_state_items.h"
#include "wud_platform/bl/logic_constructor.h"
#include "wud_platform/bl/product_sync_data.h"

namespace bl::reporting {
namespace {

const ReportTaskInfo& SystemWatcherTask() {
  // Made once and shared, so callers may keep the reference. The events reported with it bring no
  // task id, hence the 0.
  static const ReportTaskInfo task{tessel::profile::kSystemWatcher,
                                   tessel::task_type::kSystemWatcher, 0};
  return task;
}

// The kinds of objects that active disinfection treats.
bool IsTreatableObject(std::uint32_t type) {
  switch (type) {
    case tessel::object_kind::kFile:
    case tessel::object_kind::kBootSector:
    case tessel::object_kind::kOtherBootSector:
    case tessel::object_kind::kMemory:
    case tessel::object_kind::kProcess:
    case tessel::object_kind::kModule:
    case tessel::object_kind::kMailMessage:
    case tessel::object_kind::kOtherMailMessage1:
    case tessel::object_kind::kOtherMailMessage2:
    case tessel::object_kind::kMailAttachment:
    case tessel::object_kind::kStartupObject:
    case tessel::object_kind::kFolder:
      return true;
    default:
      return false;
  }
}

// Throws for an event that tells of nothing.
product::IThreatContext& Require(product::IThreatContext* context) {
  // Called inside the lambdas of Guard and Transform, so that the exception arises within them and
  // not before they are entered.
  if (!context) throw qon::CheckFailedException(kIntakeSource, 0, u"wrong context");
  return *context;
}

// An empty result means that the change is no treatment to report: status 4 gives Delete, while 6,
// still awaiting disinfection, gives nothing.
std::optional<AntimalwareActionEnum> ToAction(std::uint32_t threatStatus) {
  switch (threatStatus) {
    case 3:
      return AntimalwareActionEnum::Cure;
    case 4:
      return AntimalwareActionEnum::Delete;
    case 5:
      return AntimalwareActionEnum::Backup;
    default:
      return std::nullopt;
  }
}

}  // namespace

const LogicConstructor kConstructor = Constructs<LegacyEventSink, IReportsWriter>(
    0xAB2D6279,
    AlsoInsideAs({product::IDisinfectionEvents::iid, product::IObjectProcessingEvents::iid,
                  product::IRollbackEvents::iid, product::IThreatsEvents::iid,
                  product::ISystemWatcherSignal::iid, product::IPupwareAdvertisingEvents::iid}));

// m_cleanObjects keeps a reference to m_road, and the two parts after it are given both, so the
// members must be declared in this order. The lambda passes the records that the road hands it to
// the subscribers.
LegacyEventSink::LegacyEventSink(LogicEnvironment& environment,
                                 qon::objptr_t<IReportsWriter> writer)
    : Logic(environment, "les"),
      m_road(environment, Tracer(), std::move(writer),
             [this](const ReportTaskInfo& task, qon::RecordRef event) {
               NotifySinks(&IReportEventsSink::OnReportEvent, task, event);
             }),
      m_cleanObjects(m_road),
      m_scanObjects(m_road, m_cleanObjects),
      m_taskStates(m_road, m_cleanObjects) {}

// Events may come as soon as they are asked for.
result_t LegacyEventSink::FinalConstruct() {
  Connect(Signals().OnTaskPreprocessed, &LegacyEventSink::OnComponentAvailable);
  Connect(Signals().OnTaskMessage, &LegacyEventSink::ProcessTaskMessage);
  Connect(Signals().OnTaskStateChanged, &LegacyEventSink::OnTaskStateChanged);
  Connect(Signals().OnAnnounceStop, &LegacyEventSink::OnAnnounceStop);
  Connect(Signals().OnStop, &LegacyEventSink::UnsubscribeAll);
  Connect(Signals().OnSettingsApplied, &LegacyEventSink::OnSettingsApplied);
  Connect(Signals().OnSettingsChanged, &LegacyEventSink::OnSettingsChanged);
  // A source that cannot be subscribed to is traced and left out; construction succeeds all the
  // same. The cookies are kept for UnsubscribeAll.
  SubscribeWithTrace<product::IObjectProcessingEventsSource>(this, m_objectProcessing);
  SubscribeWithTrace<product::IDisinfectionEventsSource>(this, m_disinfection);
  SubscribeWithTrace<product::IRollbackEventsSource>(this, m_rollback);
  SubscribeWithTrace<product::IThreatsEventsSource>(this, m_threats);
  return qon::sOk;
}

template <class Source>
void LegacyEventSink::SubscribeWithTrace(typename decltype(SinkOf(&Source::Subscribe))::type* sink,
                                         int& cookie) {
  // The sink type is taken from the parameter of the source's own Subscribe, so a source and a
  // sink that do not belong together fail to compile.
  const result_t result = SubscribeEvents<Source>(sink, &cookie);
  if (qon::QON_SUCCEEDED(result)) return;
  QON_TRACE(Tracer(), 300) << "Can not subscribe to " << std::remove_pointer_t<decltype(sink)>::iid
                           << " events, error " << qon::Hex(result);
}

void LegacyEventSink::OnComponentAvailable(const tessel::cProfileBase& task, qon::RecordRef,
                                           result_t result) {
  if (result != qon::sOk || task.name != tessel::profile::kSystemWatcher) return;
  // The exchange lets just one caller through, even if the signal comes again or on two threads at
  // once, so the two sources are not subscribed to twice.
  if (!m_isSystemWatcherAwaited.exchange(false)) return;
  QON_TRACE(Tracer(), 700) << "Subscribed to sw events";
  SubscribeWithTrace<product::ISystemWatcherSignalSource>(this, m_systemWatcher);
  SubscribeWithTrace<product::IPupwareAdvertisingEventsSource>(this, m_advertising);
}

void LegacyEventSink::UnsubscribeAll() {
  for (int* cookie : {&m_objectProcessing, &m_disinfection, &m_rollback, &m_threats,
                      &m_systemWatcher, &m_advertising}) {
    // The loop also covers the system watcher's two cookies, which have no subscription behind
    // them if its task never came up.
    UnsubscribeEvents(*cookie);
  }
  m_cleanObjects.Stop();
}

void LegacyEventSink::OnSettingsApplied(qon::RecordRef settings) {
  const auto* product = settings.As<tessel::cBLBaseSettings>();
  // Settings records of another type leave the switch as it was.
  if (!product) return;
  const bool on = product->NonCriticalReports != 0;
  m_scanObjects.ReportNonCritical(on);
  QON_TRACE(Tracer(), 700) << "Set noncritical reports to: " << std::uint32_t{on};
}

// Each part takes up what is its own. Several may report of one message.
void LegacyEventSink::ProcessTaskMessage(std::uint32_t, std::uint32_t, std::uint32_t, std::uint32_t,
                                         qon::RecordRef original) {
  if (!original) return;
  try {
    // The parts below see this cleaned record and not the original. It must live until the last of
    // them returns, because message is obtained from it.
    const RecordWithoutCredentials clean(original);
    const qon::RecordRef message = clean.Get();
    m_scanObjects.OnOdsDetectObject(message);
    m_scanObjects.OnOasDetectObject(message);
    OnNetworkAttack(m_road, message);
    OnFirewallPacket(m_road, message);
    OnAntiBannerUrl(m_road, message);
    OnWebScanObject(m_road, message);
    OnHipsObjectStatus(m_road, message);
    OnAntispamMessage(m_road, message);
    OnWebStatistics(m_road, message);
    OnApplicationBlockStatistics(m_road, message);
    NoteThreatAwaitingReboot(message);
    SendAttackAsInfectedObject(message);
  } catch (const std::exception& e) {
    // An exception ends the round: reports already made stand, but the parts further down do not
    // get this message. It is not passed on to the sender.
    QON_TRACE(Tracer(), 300) << "ProcessTaskMessage failed: " << e;
  }
}

void LegacyEventSink::NoteThreatAwaitingReboot(qon::RecordRef message) {
  const auto* object = message.As<tessel::cDetectObjectInfo>();
  if (!object) return;
  // The three states share one effect; an object in another state changes nothing.
  switch (object->m_nObjectStatus) {
    case tessel::object_status::kWillBeDeletedOnReboot:
    case tessel::object_status::kWillBeCuredOnReboot:
    case tessel::object_status::kWillBeTreatedOnReboot:
      ProductSyncDataAccessor data(Environment().Core(), true);
      data.GetData().items.Add(state_item::kThreatsNeedReboot, NotifyIfNew);
  }
}

void LegacyEventSink::SendAttackAsInfectedObject(qon::RecordRef message) {
  constexpr std::uint32_t kAttackObject = 8;
  const auto* attack = message.As<tessel::cNetworkAttackInfo>();
  if (!attack) return;
  const std::string description = qon::ToUtf8(attack->description);
  tessel::cInfectedObjectInfo object;
  // The id is the CRC of the description in UTF-8, so attacks with the same description share a
  // threat id, whatever their address or process.
  object.m_qwThreatId = qon::Crc32Update(
      {reinterpret_cast<const std::uint8_t*>(description.data()), description.size()}, 0);
  object.m_nPid = attack->m_nPid;
  object.m_sObjectName = qon::FromUtf8(attack->address.ToText());
  object.m_nObjectStatus = attack->m_nObjectStatus;
  object.m_sDetectName = attack->description;
  object.m_nObjectType = kAttackObject;
  Environment().SendMessage(tessel::kNetworkAttackClass, 0, object);
}

void LegacyEventSink::Process(std::uint32_t notification, qon::RecordRef record, std::uint32_t,
                              std::uint32_t) {
  constexpr auto kStoppedByUser = qon::Code(0x80000051);
  if (!record) return;
  try {
    NoteThreatAwaitingReboot(record);
    SendAttackAsInfectedObject(record);
    const auto* task = record.As<tessel::cProfileBase>();
    // The two calls above look at the record whatever the notification is; only a task that cannot
    // execute goes further. A stop by the user, 0x80000051, makes no report.
    if (notification != eNtfTaskCanNotExecute || !task) return;
    if (static_cast<result_t>(task->lastError) != kStoppedByUser) OnTaskCannotExecute(*task);
  } catch (const std::exception& e) {
    QON_TRACE(Tracer(), 300) << "Process failed: " << e;
  }
}

void LegacyEventSink::OnTaskCannotExecute(const tessel::cProfileBase& task) {
  constexpr std::uint32_t kNotToBeReported = 0xA1910004;
  // A second code that makes no report, but unlike a user's stop it is traced.
  if (task.lastError == kNotToBeReported) {
    QON_TRACE(Tracer(), 700) << "OnTaskCannotExecute: skipping event reporting for task '"
                             << task.name << "' with error " << qon::Hex(task.lastError);
    return;
  }
  m_road.AddReport({task.name, task.type, task.m_nRuntimeId},
                   TaskExecutionFailedEvent{task.lastError});
}

result_t LegacyEventSink::PublishReportEvent(const ReportTaskInfo& task, qon::RecordRef original) {
  if (!original) return qon::eInvalidArgument;
  return Guard([&] {
    const RecordWithoutCredentials clean(original);
    const qon::RecordRef event = clean.Get();
    // Subscribers are told before the event is sorted, so they also hear of those that go no
    // further below.
    NotifySinks(&IReportEventsSink::OnReportEvent, task, event);
    if (const auto* payment = event.As<SecurePaymentReportEvent>()) {
      OnFerrinEvent(m_road, task, *payment);
      return qon::sOk;
    }
    const auto* updater = event.As<UpdaterReportEvent>();
    // Only what is neither a payment nor an updater event goes to the writer directly; the
    // writer's result becomes the result of this call.
    if (!updater) return m_road.Writer().Publish(task, event);
    // The end of an updater task yields a task result, which is handed to m_taskStates; progress
    // and result events are passed on. Another kind is accepted with sOk and goes no further than
    // the subscribers.
    if (updater->kind == UpdaterReportKind::kFinished) {
      m_taskStates.AddTaskResult(task, OnUpdaterTaskFinished(m_road, task, updater->code));
    } else if (updater->kind == UpdaterReportKind::kProgress ||
               updater->kind == UpdaterReportKind::kResult) {
      OnUpdaterEvent(m_road, task, *updater);
    }
    return qon::sOk;
  });
}

result_t LegacyEventSink::OnDetected(product::IThreatContext* context) {
  return Transform([&] { OnDetect(m_road, Require(context)); });
}
result_t LegacyEventSink::OnTreatAction(std::uint32_t action, product::IThreatContext* context,
                                        result_t result) {
  // The qualification is needed: the member of the same name hides the free function.
  return Transform([&] { reporting::OnTreatAction(m_road, action, Require(context), result); });
}
result_t LegacyEventSink::OnTreated(std::uint32_t action, product::IThreatContext* context) {
  return Transform([&] { reporting::OnTreated(m_road, action, Require(context)); });
}
result_t LegacyEventSink::OnUntreated(std::uint32_t action, product::IThreatContext* context,
                                      result_t) {
  return Transform([&] { reporting::OnUntreated(m_road, action, Require(context)); });
}

result_t LegacyEventSink::OnAction(product::IThreatContext* context,
                                   const product::RollbackActionInfo& action, result_t result) {
  // A change that could not be undone makes no report, and sOk is returned since the event itself
  // was taken.
  if (result < 0) return qon::sOk;
  return Guard([&] { OnRollbackActions(m_road, Require(context), action); });
}
result_t LegacyEventSink::OnFinished(product::IThreatContext* context, std::uint32_t,
                                     result_t result) {
  if (result < 0) return qon::sOk;
  return Transform([&] { OnMalwareRolledBack(m_road, Require(context)); });
}

result_t LegacyEventSink::OnThreatsChanged(const std::vector<product::ThreatChange>& changes) {
  constexpr std::uint32_t kAwaitsDisinfection = 6;
  return Guard([&] {
    for (const product::ThreatChange& change : changes) {
      // Only a threat that has just left status 6 counts. If one report throws, the changes after
      // it in the list are not looked at.
      if (change.oldStatus == kAwaitsDisinfection) ReportActiveDisinfection(change);
    }
  });
}

void LegacyEventSink::ReportActiveDisinfection(const product::ThreatChange& change) {
  const auto threats = qon::GetInterface<product::IThreatsManager>(GetServiceLocator());
  product::ThreatDescription threat;
  // Without a description there is nothing to report. This return is silent, while the two below
  // are traced.
  if (threats->GetThreatDescription(change.threatId, threat) < 0) return;
  if (!IsTreatableObject(threat.objectType)) {
    QON_TRACE(Tracer(), 500) << "Invalid objectType: "
                             << static_cast<std::int32_t>(threat.objectType);
    return;
  }
  const auto action = ToAction(change.status);
  if (!action) {
    QON_TRACE(Tracer(), 500) << "Invalid threatStatus: " << change.status;
    return;
  }
  InfectedObjectProcessedEvent event;
  // The name comes straight from the threats manager and has not passed through
  // RecordWithoutCredentials, so it is stripped here.
  event.object =
      qon::anyptr_t(OnDemandScanObject{.objectPath = WithoutCredentials(threat.objectName)});
  event.detectName = ReadableText(threat.detectName);
  event.danger = threat.dangerLevel;
  event.verdict = threat.detectStatus;
  event.malwareType = static_cast<MalwareTypeEnum>(threat.detectType);
  event.action = *action;
  // Filed as an on-demand task under the active disinfection profile, with the task id from the
  // threat's description; the object above is an on-demand one to match.
  m_road.AddReport({tessel::profile::kActiveDisinfection, tessel::task_type::kOds, threat.taskId},
                   event);
}

result_t LegacyEventSink::OnSystemWatcherSignal() {
  return Guard([&] { m_road.AddReport(SystemWatcherTask(), SystemWatcherSignalEvent()); });
}

result_t LegacyEventSink::OnPupwareUrlBlocked(std::uint64_t processId, const std::string& domain) {
  return Guard([&] {
    QON_TRACE(Tracer(), 700) << "PupwareUrlBlockedEvent: " << domain << ", " << processId;
    // Like the signal above, this event comes without a threat context, so there is no verdict to
    // read and the shared task serves.
    m_road.AddReport(SystemWatcherTask(), AdvertisingBlockedEvent{processId, ReadableText(domain)});
  });
}

}  // namespace bl::reporting
