// What the user is offered to send: the new files, as far as they help and fit.
#pragma once

#include "report_files.h"

namespace bl {

// After a crash the traces are chosen that belong to it; else all new ones are taken. All files
// together take less than 1 GiB in an archive.
ReportFiles CollectNewReportFiles(ReportFileScanner& scanner, const ReportFolders& folders,
                                  qon::FileTime since, bool isAfterCrash, qon::ITracer* tracer);

}  // namespace bl
