// What the user is offered to send: the new files, as far as they help and fit.
#pragma once

#include "report_files.h"

namespace bl {

// After a crash the traces are chosen that belong to it; else all new ones are taken.
ReportFiles CollectNewReportFiles(ReportFileScanner& scanner, const ReportPlaces& folders,
                                  qon::FileTime since, bool isAfterCrash, qon::ITracer* tracer);

// The files as they are shown: those that were shown before keep their order, and new ones come
// behind them. All together take less than 1 GiB in an archive.
ReportFiles ArrangeReportFiles(ReportFiles files, const ReportFiles& shownBefore,
                               qon::ITracer* tracer);

}  // namespace bl
