// What becomes of report files in the end: crash statistics are read once, and nothing stays longer
// than a week.
#pragma once

#include <optional>

#include "report_files.h"

namespace bl {

// The two lines that a process leaves beside its dump when it crashes.
struct CrashStatistics {
  std::u16string process;
  std::u16string module;
};

// Reads a file of crash statistics and removes it. Nothing when it tells nothing.
std::optional<CrashStatistics> TakeCrashStatistics(const std::u16string& path,
                                                   qon::ITracer* tracer);

void RemoveOldReportFiles(ReportFileScanner& scanner, const ReportPlaces& folders,
                          qon::ITracer* tracer);

// All that the product has written of its failures. The repair utility's report is one file; its
// path may be empty.
std::vector<std::u16string> ListReportFiles(ReportFileScanner& scanner, const ReportPlaces& folders,
                                            const std::u16string& repairReport);
// False when one of them stays. What has gone already is no failure.
bool RemoveReportFiles(const ReportPlaces& folders, const std::vector<std::u16string>& paths,
                       qon::ITracer* tracer);

}  // namespace bl
