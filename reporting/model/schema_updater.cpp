// Updates of the databases. One row follows each running update.
#include "reporting/model/records/updater.h"
#include "reporting/model/schema_declarer.h"

namespace bl::reporting {
namespace {

using enum EventSeverityEnum;
using sqlite_wrappers::SqliteDb;

constexpr const char16_t* kUpdate = u"updater";
constexpr const char16_t* kRollback = u"rollbackupdate";

EventSeverityEnum SeverityOfError(const TaskFinishedEvent& event) {
  return event.error ? Hi : Normal;
}

// The first event of a task finds no row yet.
DbOperation UpdateElseInsert(DbOperation update, DbOperation insert) {
  return [update = std::move(update), insert = std::move(insert)](SqliteDb& db) {
    update(db);
    if (db.GetChanges() == 0) insert(db);
  };
}

DbOperation UpdateState(std::uint32_t taskId, OnDemandTaskStateEnum state) {
  return [=](SqliteDb& db) {
    db.Prepare("update UpdaterTaskStatisticsEvent set taskState=? where taskId=?;")
        .Bind(static_cast<std::int32_t>(state))
        .Bind(taskId)
        .StepDone();
  };
}

DbOperation UpdateProgress(std::uint32_t taskId, const UpdaterProgressEvent& event) {
  return [=](SqliteDb& db) {
    db.Prepare(
          "update UpdaterTaskStatisticsEvent set\tdownloadedSizeTotal=?,\tdownloadSpeed=?,"
          "\tprogress=? where taskId=?;")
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
  DeclareOnDemandTask("Updater", IsTaskType(kUpdate));
  DeclareOnDemandTask("Rollback", IsTaskType(kRollback));
  DeclareEnums<UpdaterErrorCodeEnum, UpdaterComponentNotUpdatedEnum, UpdaterResultCodeEnum,
               RollbackResultCodeEnum, UpdaterSourceTypeEnum, StageTypeEnum,
               UpdaterFileActionEnum>();

  AddTaskIdColumn(DeclareEvent<UpdaterSourceSelectedEvent>(Normal).Columns(
      &UpdaterSourceSelectedEvent::sourceType, &UpdaterSourceSelectedEvent::url));
  AddTaskIdColumn(
      DeclareEvent<UpdaterProxySelectedEvent>(Normal).Columns(&UpdaterProxySelectedEvent::proxy));
  AddTaskIdColumn(DeclareEvent<UpdaterDNSResolvedEvent>(Normal).Columns(
      &UpdaterDNSResolvedEvent::url, &UpdaterDNSResolvedEvent::ip));
  AddTaskIdColumn(DeclareEvent<UpdaterFileDownloadedEvent>(Normal).Columns(
      &UpdaterFileDownloadedEvent::url, &UpdaterFileDownloadedEvent::size));
  AddTaskIdColumn(DeclareEvent<UpdaterFileUpdatedEvent>(Normal).Columns(
      &UpdaterFileUpdatedEvent::action, &UpdaterFileUpdatedEvent::file));
  AddTaskIdColumn(DeclareEvent<UpdaterComponentNotUpdatedEvent>(Medium).Columns(
      &UpdaterComponentNotUpdatedEvent::reason, &UpdaterComponentNotUpdatedEvent::component));
  AddTaskIdColumn(DeclareEvent<UpdaterRuntimeErrorEvent>(Hi).Columns(
      &UpdaterRuntimeErrorEvent::resource, &UpdaterRuntimeErrorEvent::error));

  using Finished = TaskFinishedEvent;
  AddFilteredEvents(RegisterEventTable<Finished>("UpdaterTaskFinishedEvent")
                        .Columns(&Finished::result, &Finished::downloadedSizeTotal,
                                 &Finished::downloadSpeed, &Finished::duration, &Finished::error)
                        .Column("taskId", kTaskId)
                        .Severity(SeverityOfError),
                    IsTaskType(kUpdate));
  AddFilteredEvents(RegisterEventTable<Finished>("RollbackTaskFinishedEvent")
                        .Column("result",
                                [](const Finished& event) {
                                  return static_cast<RollbackResultCodeEnum>(event.result);
                                })
                        .Columns(&Finished::duration, &Finished::error)
                        .Column("taskId", kTaskId)
                        .Severity(SeverityOfError),
                    IsTaskType(kRollback));

  AddTaskIdColumn(DeclareEvent<UpdaterConnectingHostEvent>(Normal).Columns(
      &UpdaterConnectingHostEvent::hostIP));
  AddTaskIdColumn(
      DeclareEvent<UpdaterStageChangedEvent>(Normal).Columns(&UpdaterStageChangedEvent::stage));

  using Update = UpdaterTaskStatisticsEvent;
  auto& updates = DeclareEvent<Update>(Normal)
                      .Columns(&Update::taskState, &Update::downloadedSizeTotal,
                               &Update::downloadSpeed, &Update::progress)
                      .Column("taskId", kTaskId);
  AddEventHandler<TaskStateChangedEvent>(
      [&updates](const ReportTaskInfo& task, const TaskStateChangedEvent& event) {
        if (task.taskType != kUpdate) return DbOperation();
        Update update;
        update.taskState = static_cast<OnDemandTaskStateEnum>(event.taskState);
        return UpdateElseInsert(UpdateState(task.taskId, update.taskState),
                                updates.MakeRow(task, update));
      });
  AddEventHandler<UpdaterProgressEvent>(
      [&updates](const ReportTaskInfo& task, const UpdaterProgressEvent& event) {
        Update update;
        update.downloadedSizeTotal = event.downloadedSizeTotal;
        update.downloadSpeed = event.downloadSpeed;
        update.progress = event.progress;
        return UpdateElseInsert(UpdateProgress(task.taskId, event), updates.MakeRow(task, update));
      });
}

}  // namespace bl::reporting
