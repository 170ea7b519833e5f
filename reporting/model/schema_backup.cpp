// Backups. One row follows each backup and each restore.
#include "reporting/model/records/backup.h"
#include "reporting/model/schema_declarer.h"

namespace bl::reporting {
namespace {

using enum EventSeverityEnum;
using sqlite_wrappers::SqliteDb;

DbOperation UpdateState(std::uint32_t taskId, OnDemandTaskStateEnum state) {
  return [taskId, state = detail::ToStoredNumber(state)](SqliteDb& db) {
    db.Prepare("update MireBackupTaskStatisticsEvent set taskState=? where taskId=?;")
        .Bind(state)
        .Bind(taskId)
        .StepDone();
  };
}

DbOperation UpdateTaskStateAndResult(std::uint32_t taskId, const BackupFinishedEvent& event) {
  std::optional<std::int64_t> result;
  if (event.result) result = detail::ToStoredNumber(*event.result);
  return [=, state = detail::ToStoredNumber(event.taskState)](SqliteDb& db) {
    db.Prepare("update MireBackupTaskStatisticsEvent set\ttaskState=?,\tresult=? where taskId=?;")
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
        const auto type = task.taskType == u"backup" ? MireBackupTaskTypeEnum::Backup
                                                     : MireBackupTaskTypeEnum::Restore;
        return tasks.MakeEventInsert(task, {type, event.taskState, std::nullopt});
      });
  AddEventHandler<BackupFinishedEvent>(
      [](const ReportTaskInfo& task, const BackupFinishedEvent& event) {
        return UpdateTaskStateAndResult(task.taskId, event);
      });
  AddEventHandler<BackupStateChangedEvent>(
      [](const ReportTaskInfo& task, const BackupStateChangedEvent& event) {
        const bool hasRow = task.taskType == u"backup" || task.taskType == u"restore";
        return hasRow ? UpdateState(task.taskId, event.taskState) : DbOperation();
      });
}

}  // namespace bl::reporting
