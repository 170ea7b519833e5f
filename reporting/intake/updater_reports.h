// What the updater and secure banking hand over as events of their own.
#pragma once

#include "reporting/intake/report_road.h"
#include "reporting/model/records/updater.h"
#include "wud_platform/bl/interfaces/report_events.h"

namespace bl::reporting {

void OnUpdaterEvent(const ReportRoad& road, const ReportTaskInfo& task,
                    const UpdaterReportEvent& event);
// The result of an update or a rollback, with what the task has counted.
TaskFinishedEvent OnUpdaterTaskFinished(const ReportRoad& road, const ReportTaskInfo& task,
                                        std::uint32_t resultCode);
void OnFerrinEvent(const ReportRoad& road, const ReportTaskInfo& task,
                   const SecurePaymentReportEvent& event);

}  // namespace bl::reporting
