// The road that every report of the intake takes: to those who listen, to the reports writer, and
// into the statistics that follow from it. With it come the services that its parts share.
#pragma once

#include <functional>
#include <optional>

#include "platform/product/tasks.h"
#include "platform/tessel/records/requests.h"
#include "reporting/intake/threat_tasks.h"
#include "wud_platform/bl/interfaces/reports_writer.h"
#include "wud_platform/bl/logic_environment.h"

namespace bl::reporting {

// The source that failures of the intake are grouped by.
inline constexpr const char* kIntakeSource = "reporting\\legacy_event_sink";

ReportTaskInfo TaskOf(const tessel::TesselStruct161600& header);

class ReportRoad {
 public:
  using TellSubscribers = std::function<void(const ReportTaskInfo& task, qon::RecordRef event)>;

  ReportRoad(LogicEnvironment& environment, qon::ITracer* tracer,
             qon::objptr_t<IReportsWriter> writer, TellSubscribers tellSubscribers)
      : m_environment(environment),
        m_tracer(tracer),
        m_writer(std::move(writer)),
        m_tellSubscribers(std::move(tellSubscribers)),
        m_threatTasks(std::make_unique<ThreatTasks>(environment)) {}

  void AddReport(const ReportTaskInfo& task, qon::RecordRef event) const;
  // Straight to the reports writer, as counts concern nobody else.
  void PublishStatistics(const ReportTaskInfo& task, qon::RecordRef statistics) const;

  // Whether the application control knows the process, so that the writer can name its program.
  // True for no process at all and for those of the system.
  bool IsProcessKnown(std::optional<std::uint64_t> processId) const;
  // The task that has found a threat, just now or long ago. Nothing when nobody knows it.
  std::optional<ReportTaskInfo> FindThreatTask(std::uint32_t taskId, bool isFoundNow) const;
  // By name. Throws when there is none.
  qon::objptr_t<product::IOnDemandTask> GetTask(const std::u16string& name) const;

  LogicEnvironment& Environment() const { return m_environment; }
  qon::IServiceLocator* Locator() const { return m_environment.GetServiceLocator(); }
  qon::ITracer* Tracer() const { return m_tracer; }
  IReportsWriter& Writer() const { return *m_writer; }

 private:
  LogicEnvironment& m_environment;
  qon::ITracer* const m_tracer;
  const qon::objptr_t<IReportsWriter> m_writer;
  const TellSubscribers m_tellSubscribers;
  const std::unique_ptr<ThreatTasks> m_threatTasks;
};

}  // namespace bl::reporting
