// What a report adds to the statistics of protection, beside its own row.
#pragma once

#include "reporting/intake/report_road.h"

namespace bl::reporting {

// Throws when the progress of an update cannot be read.
void AddToStatistics(const ReportRoad& road, const ReportTaskInfo& task, qon::RecordRef event);

}  // namespace bl::reporting
