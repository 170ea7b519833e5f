// A scan, an update or a backup has one row that follows it. It is made at the start and only
// updated later on: whoever removes reports leaves the rows of what still runs, or the user never
// reads of it.
#pragma once

#include "reporting/model/records/tasks.h"
#include "reporting/model/table_model.h"

namespace bl::reporting {

// "taskState=?,result=?" for the row of a task, whose number is bound last. The host may number its
// tasks anew after each start: a number means the last one that had it.
sqlite_wrappers::Statement PrepareTaskUpdate(sqlite_wrappers::SqliteDb& db,
                                             const std::string& table, const char* assignments);
// For the row of the task in the table of its kind.
DbOperation UpdateTaskState(const std::string& table, std::uint32_t taskId,
                            OnDemandTaskStateEnum state);

// Their numbers in the base table, for "id in (…)".
inline constexpr char kEventsOfRunningTasks[] =
    "select TaskEvent_id from ODSTaskStatisticsEvent where taskState in (0,4,5) union all "
    "select TaskEvent_id from UpdaterTaskStatisticsEvent where taskState in (0,4,5) union all "
    "select TaskEvent_id from MireBackupTaskStatisticsEvent where taskState in (0,4,5)";

// Around the removal of all tables, in one transaction with it.
void SaveRunningTasks(sqlite_wrappers::SqliteDb& db);
void RestoreRunningTasks(sqlite_wrappers::SqliteDb& db);

}  // namespace bl::reporting
