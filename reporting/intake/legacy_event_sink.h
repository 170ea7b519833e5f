// Makes reports of all that the tasks and guards of the older framework tell of: objects that were
// scanned, detections and their treatment, attacks, messages, updates and the states of the tasks.
// Each report goes to those who listen and to the reports writer, and adds to the statistics.
#pragma once

#include <atomic>

#include "platform/product/anti_malware.h"
#include "platform/product/threats.h"
#include "reporting/intake/scan_object_reports.h"
#include "reporting/intake/task_state_reports.h"
#include "wud_platform/bl/interfaces/legacy_event_sink.h"
#include "wud_platform/bl/interfaces/report_events.h"
#include "wud_platform/bl/logic_base.h"

namespace bl::reporting {

class LegacyEventSink final
    : public Logic<IReportEventPublisher, ILegacyEventSink,
                   EventsSubscriptionImpl<IReportEventsSubscription>, product::IDisinfectionEvents,
                   product::IObjectProcessingEvents, product::IRollbackEvents,
                   product::IThreatsEvents, product::ISystemWatcherSignal,
                   product::IPupwareAdvertisingEvents> {
 public:
  LegacyEventSink(LogicEnvironment& environment, qon::objptr_t<IReportsWriter> writer);
  result_t FinalConstruct() override;

  result_t PublishReportEvent(const ReportTaskInfo& task, qon::RecordRef event) override;
  void Process(std::uint32_t notification, qon::RecordRef record, std::uint32_t messageClass,
               std::uint32_t reserved) override;

  result_t OnDetected(product::IThreatContext* context) override;
  result_t OnTreatAction(std::uint32_t action, product::IThreatContext* context,
                         result_t result) override;
  result_t OnTreated(std::uint32_t action, product::IThreatContext* context) override;
  result_t OnUntreated(std::uint32_t action, product::IThreatContext* context,
                       result_t result) override;
  result_t OnProcessObjectDone(std::uint32_t, const product::ObjectInfo&, bool) override {
    return qon::sOk;
  }
  result_t OnStarted(std::uint64_t) override { return qon::sOk; }
  result_t OnAction(product::IThreatContext* context, const product::RollbackActionInfo& action,
                    result_t result) override;
  result_t OnFinished(product::IThreatContext* context, std::uint32_t, result_t result) override;
  result_t OnThreatsChanged(const std::vector<product::ThreatChange>& changes) override;
  result_t OnSystemWatcherSignal() override;
  result_t OnPupwareUrlBlocked(std::uint64_t processId, const std::string& domain) override;

 private:
  // A threat that no report can be made of troubles nobody but support.
  template <class Report>
  result_t Transform(const Report& report) const {
    try {
      report();
      return qon::sOk;
    } catch (...) {
      return qon::ManageException(Tracer(), "Failed to transform report event: ");
    }
  }
  template <class Source>
  void SubscribeWithTrace(typename decltype(SinkOf(&Source::Subscribe))::type* sink, int& cookie);
  void OnComponentAvailable(const tessel::cProfileBase& task, qon::RecordRef, result_t result);
  void ProcessTaskMessage(std::uint32_t, std::uint32_t, std::uint32_t, std::uint32_t,
                          qon::RecordRef message);
  void OnTaskStateChanged(const tessel::cProfileBase& task) {
    m_taskStates.OnTaskStateChanged(task);
  }
  void OnSettingsApplied(qon::RecordRef settings);
  void OnSettingsChanged(qon::RecordRef, qon::RecordRef settings) { OnSettingsApplied(settings); }
  // The reports writer still takes what was counted in the last second.
  void OnAnnounceStop() { m_cleanObjects.FlushOkObjectCounters(); }
  void UnsubscribeAll();

  void NoteThreatAwaitingReboot(qon::RecordRef message);
  void SendAttackAsInfectedObject(qon::RecordRef message);
  void OnTaskCannotExecute(const tessel::cProfileBase& task);
  void ReportActiveDisinfection(const product::ThreatChange& change);

  const ReportRoad m_road;
  CleanObjects m_cleanObjects;
  ScanObjectReports m_scanObjects;
  TaskStateReports m_taskStates;

  std::atomic<bool> m_isSystemWatcherAwaited{true};
  // Of the event sources, in the order in which they are left.
  int m_objectProcessing = -1, m_disinfection = -1, m_rollback = -1, m_threats = -1;
  int m_systemWatcher = -1, m_advertising = -1;
};

}  // namespace bl::reporting
