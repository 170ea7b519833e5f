#include "reporting/model/running_tasks.h"

namespace bl::reporting {
namespace {

struct SavedTable {
  std::string name;
  const char* condition;
};
// The first one is the parent of the others.
const SavedTable kSavedTables[] = {
    {"TaskEvent", "id in RunningTask"},
    {"ODSTaskStatisticsEvent", "TaskEvent_id in RunningTask"},
    {"UpdaterTaskStatisticsEvent", "TaskEvent_id in RunningTask"},
    {"MireBackupTaskStatisticsEvent", "TaskEvent_id in RunningTask"},
    {"CustomScanObjects",
     "taskId in (select taskId from ODSTaskStatisticsEvent where TaskEvent_id in RunningTask)"},
};

}  // namespace

sqlite_wrappers::Statement PrepareTaskUpdate(sqlite_wrappers::SqliteDb& db,
                                             const std::string& table, const char* assignments) {
  return db.Prepare("update " + table + " set " + assignments +
                    " where TaskEvent_id=(select max(TaskEvent_id) from " + table +
                    " where taskId=?);");
}

DbOperation UpdateTaskState(const std::string& table, std::uint32_t taskId,
                            OnDemandTaskStateEnum state) {
  return [=, stored = detail::ToStoredNumber(state)](sqlite_wrappers::SqliteDb& db) {
    PrepareTaskUpdate(db, table, "taskState=?").Bind(stored).Bind(taskId).StepDone();
  };
}

void SaveRunningTasks(sqlite_wrappers::SqliteDb& db) {
  db.Exec("create temp table RunningTask as " + std::string(kEventsOfRunningTasks) + ";");
  for (const SavedTable& table : kSavedTables) {
    db.Exec("create temp table Saved" + table.name + " as select * from " + table.name + " where " +
            table.condition + ";");
  }
  db.Exec("drop table RunningTask;");
}

void RestoreRunningTasks(sqlite_wrappers::SqliteDb& db) {
  for (const SavedTable& table : kSavedTables) {
    db.Exec("insert into " + table.name + " select * from Saved" + table.name +
            "; drop table Saved" + table.name + ";");
  }
}

}  // namespace bl::reporting
