// Which traces help to explain a crash: those of the process that crashed and, of each other
// component, the last one before the crash. Names of files tell whose they are:
//
//   ...\QIV.16.0.1.596c_05.03_14.07_1234.GUI.FULL.dmp    process 1234, component "gui"
#pragma once

#include <optional>
#include <string_view>

#include "report_files.h"

namespace bl {

struct ReportFileOrigin {
  std::uint32_t processId;
  std::u16string component;  // three characters in lower case
};
// Nothing for other names, and for all files below a folder with a dot in its name.
std::optional<ReportFileOrigin> GetReportFileOrigin(std::u16string_view path);

// What stands behind the process in a file's name, "GUI.FULL.dmp"; empty for names of others.
std::u16string_view GetReportFileEnding(std::u16string_view path);

// In their order. A blue screen takes all traces that were there before it.
ReportFiles SelectRelatedTraces(const ReportFiles& dumps, const ReportFiles& traces);

}  // namespace bl
