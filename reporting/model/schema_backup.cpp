// Backups. One row follows each backup and each restore.
#include "reporting/model/records/backup.h"
#include "reporting/model/running_tasks.h"
#include "reporting/model/schema_declarer.h"

namespace bl::reporting {
namespace {

using enum EventSeverityEnum;
using sqlite_wrappers::SqliteDb;

MireBackupTaskTypeEnum TypeOf(const ReportTaskInfo& task) {
  return task.taskType == u"backup" ? MireBackupTaskTypeEnum::Backup
                                    : MireBackupTaskTypeEnum::Restore;
}

DbOperation UpdateTaskStateAndResult(std::uint32_t taskId, const BackupFinishedEvent& event) {
  std::optional<std::int64_t> result;
  if (event.result) result = detail::ToStoredNumber(*event.result);
  return [=, state = detail::ToStoredNumber(event.taskState)](SqliteDb& db) {
    PrepareTaskUpdate(db, "MireBackupTaskStatisticsEvent", "taskState=?,result=?")
        .Bind(state)
        .Bind(result)
        .Bind(taskId)
        .StepDone();
  };
}

}  // namespace

void SchemaDeclarer::DeclareMireBackup() {
  DeclareComponentTable("MireBackup");
  DeclareEnums<MireBackupObjectTypeEnum, MireBackupActionEnum, MireBackupRestoreActionEnum,
               MireBackupErrorReasonEnum, MireBackupTaskResultEnum, MireBackupTaskTypeEnum>();

  using Backup = MireBackupTaskEvent;
  AddTaskIdColumn(DeclareEventTable<Backup>(Normal).AddMemberColumns(
      &Backup::objectType, &Backup::path, &Backup::size, &Backup::action));
  using Restore = MireBackupRestoreTaskEvent;
  AddTaskIdColumn(DeclareEventTable<Restore>(Normal).AddMemberColumns(
      &Restore::objectType, &Restore::path, &Restore::size, &Restore::action));
  using Error = MireBackupErrorEvent;
  AddTaskIdColumn(DeclareEventTable<Error>(Hi).AddMemberColumns(
      &Error::objectType, &Error::path, &Error::size, &Error::errorReason, &Error::errorCode));

  using Task = MireBackupTaskStatisticsEvent;
  auto& tasks =
      DeclareEventTable<Task>(Normal)
          .AddMemberColumns(&Task::taskType)
          // The whole name, other than kTaskName gives it.
          .AddComputedColumn("taskName",
                             [](const Task&, const RowContext& row) { return row.task.taskName; })
          .AddMemberColumns(&Task::taskState, &Task::result);
  AddTaskIdColumn(tasks);
  AddEventHandler<BackupStartedEvent>(
      [&tasks](const ReportTaskInfo& task, const BackupStartedEvent& event) {
        return tasks.MakeEventInsert(task, {TypeOf(task), event.taskState, std::nullopt});
      });
  AddEventHandler<BackupFinishedEvent>(
      [&tasks](const ReportTaskInfo& task, const BackupFinishedEvent& event) {
        return UpdateElseInsert(
            UpdateTaskStateAndResult(task.taskId, event),
            tasks.MakeEventInsert(task, {TypeOf(task), event.taskState, event.result}));
      });
  AddEventHandler<BackupStateChangedEvent>(
      [&tasks](const ReportTaskInfo& task, const BackupStateChangedEvent& event) {
        const bool hasRow = task.taskType == u"backup" || task.taskType == u"restore";
        if (!hasRow) return DbOperation();
        return UpdateElseInsert(
            UpdateTaskState(tasks.Name(), task.taskId, event.taskState),
            tasks.MakeEventInsert(task, {TypeOf(task), event.taskState, std::nullopt}));
      });
}

}  // namespace bl::reporting
