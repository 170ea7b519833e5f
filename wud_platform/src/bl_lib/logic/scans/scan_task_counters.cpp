/*
 * Fills the threat counters of a scan from two sources. For figures from the threats provider,
 * ReadThreats fetches the raw array and SetThreats turns it into counters;
 * GetStatisticsFromReports reads a row of the reports database instead. Both work out the treated
 * threats as detected less untreated, and stop at 0.
 */
#include "scan_task_counters.h"

#include <algorithm>

#include "common/sqlite_db.h"
#include "qon/exception.h"

namespace bl {
namespace {

constexpr const char* kSource = "logic\\scan_task_state_provider";

// Older scans may have had the same number.
constexpr const char* kRowOfScan =
    "SELECT threats, untreated, cured, deleted, quarantined, totalScanned, "
    "taskState IN (SELECT value FROM OnDemandTaskStateEnum "
    "WHERE name IN('TaskStopped', 'TaskFailed', 'TaskCompleted')) "
    "FROM ODSTaskStatisticsEvent WHERE taskId = ? AND scanType IN (SELECT value FROM "
    "ODSScanTypeEnum "
    "WHERE name IN('CustomScan', 'VulnerabilityScan', 'RootkitScan', 'QuickScan', "
    "'ActiveThreatCure', 'FullScan', 'IdleScan', 'StartupScan')) ORDER BY TaskEvent_id DESC";

// What is left untreated need not be a threat that was detected, as vulnerabilities are none.
std::uint32_t Without(std::uint32_t all, std::uint32_t part) { return all - std::min(all, part); }

}  // namespace

qon::result_t ScanTaskCounters::ReadThreats(std::uint32_t taskId, ThreatStatistics& threats) const {
  qon::objptr_t<product::IThreatsInfoProvider> provider;
  const qon::result_t found = qon::TraceFailedResult(
      m_tracer, kSource, 870, "qon::GetInterface(GetServiceLocator(), m_threatsInfoProvider.Ref())",
      m_locator->GetService(product::IThreatsInfoProvider::iid, 0, provider.RefVoid()));
  if (!qon::QON_SUCCEEDED(found)) return found;
  // Cleared only once the provider is found: if it is missing, the caller's old figures stay.
  threats = {};
  return qon::TraceFailedResult(m_tracer, kSource, 620,
                                "m_threatsInfoProvider->GetTaskThreatStatistics(profileBase."
                                "m_nRuntimeId, antimalwareStatistics)",
                                provider->GetTaskThreatStatistics(taskId, 0, threats));
}

// With 10 detected, 3 untreated and 3 deleted, 7 are treated and 4 disinfected. With 0 detected
// and 3 untreated, treated is 0 instead of wrapping round to a huge number. The scanned counter is
// left as it was.
void ScanTaskCounters::SetThreats(const ThreatStatistics& threats,
                                  ScanTaskThreatCounters& counters) {
  const std::uint32_t detected = threats[0], quarantined = threats[2], deleted = threats[7];
  const std::uint32_t untreated = threats[1] + threats[5] + threats[6];
  counters.threatsDetected = detected;
  counters.threatsNotDisinfected = untreated;
  counters.threatsDeleted = deleted;
  counters.threatsQuarantined = quarantined;
  counters.threatsTreated = Without(detected, untreated);
  counters.threatsDisinfected = Without(counters.threatsTreated, deleted);
}

// Answers sOk for a scan that has ended, sFalse for one whose row shows no final state yet, and
// eNotFound, with the counters untouched, when there is no row. Exceptions become a result at the
// end.
qon::result_t ScanTaskCounters::GetStatisticsFromReports(std::uint32_t taskId,
                                                         ScanTaskThreatCounters& counters) const {
  try {
    std::shared_ptr<sqlite_wrappers::SqliteDb> db;
    m_reports->OpenExternalConnection(db);
    qon::Check(db != nullptr, kSource, 655);
    auto scan = db->Prepare(kRowOfScan);
    // One step is enough: the rows come with the highest event id first, so this is the latest
    // scan with that number.
    if (!scan.Bind(taskId).Step().HasRow()) return qon::eNotFound;
    // Columns are read by position, so the order in kRowOfScan must match the calls below.
    const auto column = [&](int i) { return static_cast<std::uint32_t>(scan.GetInt64(i)); };
    counters.threatsDetected = column(0);
    counters.threatsNotDisinfected = column(1);
    // Taken from the row as it stands, whereas SetThreats derives this figure.
    counters.threatsDisinfected = column(2);
    counters.threatsDeleted = column(3);
    counters.threatsQuarantined = column(4);
    counters.scanned = column(5);
    counters.threatsTreated = Without(counters.threatsDetected, counters.threatsNotDisinfected);
    // The last column is a comparison: 1 if the state is stopped, failed or completed.
    const bool hasEnded = column(6);
    return hasEnded ? qon::sOk : qon::sFalse;
  } catch (...) {
    return qon::ManageException(m_tracer, "");
  }
}

}  // namespace bl
