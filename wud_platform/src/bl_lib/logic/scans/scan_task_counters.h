// How many threats a scan has found, and what became of them. The threats component knows it of
// running scans, the reports of earlier ones.
#pragma once

#include "platform/product/threats.h"
#include "wud_platform/bl/interfaces/reports_writer.h"
#include "wud_platform/bl/interfaces/scan_task_state.h"

namespace bl {

class ScanTaskCounters {
 public:
  // All must live as long.
  ScanTaskCounters(qon::IServiceLocator* locator, qon::ITracer* tracer,
                   qon::objptr_t<reporting::IReportsWriter> reports)
      : m_locator(locator), m_tracer(tracer), m_reports(std::move(reports)) {}

  using ThreatStatistics = product::IThreatsInfoProvider::TaskStatistics;
  qon::result_t ReadThreats(std::uint32_t taskId, ThreatStatistics& threats) const;
  // Leaves the number of scanned objects and the highest level as they are.
  static void SetThreats(const ThreatStatistics& threats, ScanTaskThreatCounters& counters);

  // "Not found" for a scan that is not in the reports, sFalse for one whose end is not there yet.
  // After a failure nothing has changed.
  qon::result_t GetStatisticsFromReports(std::uint32_t taskId,
                                         ScanTaskThreatCounters& counters) const;

 private:
  qon::IServiceLocator* const m_locator;
  qon::ITracer* const m_tracer;
  const qon::objptr_t<reporting::IReportsWriter> m_reports;
};

}  // namespace bl
