// Updates of the databases. One row follows each running update.
#include "platform/tessel/task_names.h"
#include "reporting/model/records/updater.h"
#include "reporting/model/running_tasks.h"
#include "reporting/model/schema_declarer.h"

namespace bl::reporting {
namespace {

using enum EventSeverityEnum;
using sqlite_wrappers::SqliteDb;

using tessel::task_type::kRollbackUpdate;
using tessel::task_type::kUpdater;

// The database knows fewer results of a rollback. One that was stopped has not succeeded.
RollbackResultCodeEnum RollbackResult(const TaskFinishedEvent& event) {
  detail::ToStoredNumber(event.result);  // refused, when the database doesn't know it
  return event.result == UpdaterResultCodeEnum::Succeeded ? RollbackResultCodeEnum::Succeeded
                                                          : RollbackResultCodeEnum::Failed;
}

EventSeverityEnum SeverityOfError(const TaskFinishedEvent& event) {
  return event.error ? Hi : Normal;
}

DbOperation UpdateProgress(std::uint32_t taskId, const UpdaterProgressEvent& event) {
  return [=](SqliteDb& db) {
    PrepareTaskUpdate(db, "UpdaterTaskStatisticsEvent",
                      "downloadedSizeTotal=?,downloadSpeed=?,progress=?")
        .Bind(event.downloadedSizeTotal)
        .Bind(event.downloadSpeed)
        .Bind(event.progress)
        .Bind(taskId)
        .StepDone();
  };
}

}  // namespace

void SchemaDeclarer::DeclareUpdater() {
  DeclareComponentTable("Updater");
  DeclareOnDemandTaskEvents("Updater", IsTaskType(kUpdater));
  DeclareOnDemandTaskEvents("Rollback", IsTaskType(kRollbackUpdate));
  DeclareEnums<UpdaterErrorCodeEnum, UpdaterComponentNotUpdatedEnum, UpdaterResultCodeEnum,
               RollbackResultCodeEnum, UpdaterSourceTypeEnum, StageTypeEnum,
               UpdaterFileActionEnum>();

  AddTaskIdColumn(DeclareEventTable<UpdaterSourceSelectedEvent>(Normal).AddMemberColumns(
      &UpdaterSourceSelectedEvent::sourceType, &UpdaterSourceSelectedEvent::url));
  AddTaskIdColumn(DeclareEventTable<UpdaterProxySelectedEvent>(Normal).AddMemberColumns(
      &UpdaterProxySelectedEvent::proxy));
  AddTaskIdColumn(DeclareEventTable<UpdaterDNSResolvedEvent>(Normal).AddMemberColumns(
      &UpdaterDNSResolvedEvent::url, &UpdaterDNSResolvedEvent::ip));
  AddTaskIdColumn(DeclareEventTable<UpdaterFileDownloadedEvent>(Normal).AddMemberColumns(
      &UpdaterFileDownloadedEvent::url, &UpdaterFileDownloadedEvent::size));
  AddTaskIdColumn(DeclareEventTable<UpdaterFileUpdatedEvent>(Normal).AddMemberColumns(
      &UpdaterFileUpdatedEvent::action, &UpdaterFileUpdatedEvent::file));
  AddTaskIdColumn(DeclareEventTable<UpdaterComponentNotUpdatedEvent>(Medium).AddMemberColumns(
      &UpdaterComponentNotUpdatedEvent::reason, &UpdaterComponentNotUpdatedEvent::component));
  AddTaskIdColumn(DeclareEventTable<UpdaterRuntimeErrorEvent>(Hi).AddMemberColumns(
      &UpdaterRuntimeErrorEvent::resource, &UpdaterRuntimeErrorEvent::error));

  using Finished = TaskFinishedEvent;
  AddFilteredEvents(
      RegisterEventTable<Finished>("UpdaterTaskFinishedEvent")
          .AddMemberColumns(&Finished::result, &Finished::downloadedSizeTotal,
                            &Finished::downloadSpeed, &Finished::duration, &Finished::error)
          .AddComputedColumn("taskId", kTaskId)
          .SetSeverity(SeverityOfError),
      IsTaskType(kUpdater));
  AddFilteredEvents(RegisterEventTable<Finished>("RollbackTaskFinishedEvent")
                        .AddComputedColumn("result", RollbackResult)
                        .AddMemberColumns(&Finished::duration, &Finished::error)
                        .AddComputedColumn("taskId", kTaskId)
                        .SetSeverity(SeverityOfError),
                    IsTaskType(kRollbackUpdate));

  AddTaskIdColumn(DeclareEventTable<UpdaterConnectingHostEvent>(Normal).AddMemberColumns(
      &UpdaterConnectingHostEvent::hostIP));
  AddTaskIdColumn(DeclareEventTable<UpdaterStageChangedEvent>(Normal).AddMemberColumns(
      &UpdaterStageChangedEvent::stage));

  using Update = UpdaterTaskStatisticsEvent;
  auto& updates = DeclareEventTable<Update>(Normal)
                      .AddMemberColumns(&Update::taskState, &Update::downloadedSizeTotal,
                                        &Update::downloadSpeed, &Update::progress)
                      .AddComputedColumn("taskId", kTaskId);
  AddEventHandler<TaskStateChangedEvent>(
      [&updates](const ReportTaskInfo& task, const TaskStateChangedEvent& event) {
        if (task.taskType != kUpdater) return DbOperation();
        Update update;
        update.taskState = static_cast<OnDemandTaskStateEnum>(event.taskState);
        DbOperation insert = updates.MakeEventInsert(task, update);
        if (event.taskState == TaskStateEnum::TaskStarted) return insert;
        return UpdateElseInsert(UpdateTaskState(updates.Name(), task.taskId, update.taskState),
                                std::move(insert));
      });
  AddEventHandler<UpdaterProgressEvent>(
      [&updates](const ReportTaskInfo& task, const UpdaterProgressEvent& event) {
        Update update;
        update.downloadedSizeTotal = event.downloadedSizeTotal;
        update.downloadSpeed = event.downloadSpeed;
        update.progress = event.progress;
        return UpdateElseInsert(UpdateProgress(task.taskId, event),
                                updates.MakeEventInsert(task, update));
      });
}

}  // namespace bl::reporting
