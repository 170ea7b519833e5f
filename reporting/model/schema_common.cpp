// The order of the declaration, the base table, and the tables in which every component reports its
// task.
#include "reporting/model/records/antimalware.h"
#include "reporting/model/schema_declarer.h"

namespace bl::reporting {
namespace {

using sqlite_wrappers::CreateTableBuilder;

// One row for each event of any kind. It takes severity and time from the event's own table.
struct BaseTable final : TableModel {
  explicit BaseTable(const EnumModel& eventTables) : TableModel("TaskEvent") {
    AddColumn({[](CreateTableBuilder& builder) {
                 builder.AddIntegerNotNullColumn("id");
                 builder.AddPrimaryKey();
               },
               [](const RowContext&) { return ColumnValue(); }});
    AddEnumColumn("tableId", eventTables, [&eventTables](const RowContext& row) {
      return eventTables.Check(static_cast<std::int32_t>(row.tableId), "TableId");
    });
    const EnumModel& severities = ModelOf(EventSeverityEnum());
    AddEnumColumn("severity", severities, [&severities](const RowContext& row) {
      return severities.Check(static_cast<std::int32_t>(row.severity), "Severity");
    });
    AddTimeColumn("timestamp");
  }

 private:
  template <class Value>
  void AddEnumColumn(const char* name, const EnumModel& enumeration, Value value) {
    AddColumn({[name, &enumeration](CreateTableBuilder& builder) {
                 builder.AddForeignKey(name, enumeration.Name(), "value");
               },
               value});
  }
};

}  // namespace

void SchemaDeclarer::DeclareAll() {
  DeclareCommon();
  DeclareEnums<MalwareTypeEnum>();
  DeclareNetworkAttackBlocker();
  DeclareUpdater();
  DeclareInstantMessenger();
  DeclareFirewall();
  DeclareAntibanner();
  DeclareAntispam();
  DeclareAntimalware();
  DeclareSystemWatcher();
  DeclareApplicationControl();
  DeclareWebAV();
  DeclareMailAV();
  DeclareFerrin();
  DeclareParentalControl();
  DeclareMireBackup();
  DeclareDoNotTrack();
  DeclarePupware();
  DeclareDorq();
  DeclareTaskState();
  DeclareProtectionStatistics();
}

void SchemaDeclarer::DeclareCommon() {
  DeclareEnums<EventSeverityEnum>();
  m_model.m_enums.push_back(&m_model.m_eventTableEnum);

  m_model.m_baseTable = std::make_unique<BaseTable>(m_model.m_eventTableEnum);
  DeclareIndex(*m_model.m_baseTable, "TaskEventTimstampIndex", "timestamp");
  DeclareIndex(*m_model.m_baseTable, "TaskEventTableIdIndex", "tableId");

  DeclareEnums<OnDemandTaskStateEnum, MonitoringTaskStateEnum>();
}

Table<TaskStateChangedEvent>& SchemaDeclarer::DeclareComponentTaskEvents(
    const std::string& component, const TaskFilter& isItsTask) {
  auto& failures =
      RegisterEventTable<TaskExecutionFailedEvent>(component + "TaskExecutionFailedEvent")
          .AddComputedColumn("taskId", kTaskId)
          .AddMemberColumns(&TaskExecutionFailedEvent::errorCode)
          .SetSeverity(EventSeverityEnum::Hi);
  AddFilteredEvents(failures, isItsTask);
  auto& states = RegisterEventTable<TaskStateChangedEvent>(component + "TaskStateChangedEvent")
                     .SetSeverity(kSeverityOfTaskState);
  AddFilteredEvents(states, isItsTask);
  return states;
}

void SchemaDeclarer::DeclareMonitoringTaskEvents(const std::string& component,
                                                 std::u16string_view type) {
  DeclareComponentTaskEvents(component, IsTaskType(type))
      .AddComputedColumn("taskState",
                         [](const TaskStateChangedEvent& event) {
                           return static_cast<MonitoringTaskStateEnum>(event.taskState);
                         })
      .AddComputedColumn("taskType", kTaskType)
      .AddComputedColumn("taskName", kTaskName);
}

Table<TaskStateChangedEvent>& SchemaDeclarer::DeclareOnDemandTaskEvents(
    const std::string& component, const TaskFilter& isItsTask) {
  return DeclareComponentTaskEvents(component, isItsTask)
      .AddComputedColumn("taskState",
                         [](const TaskStateChangedEvent& event) {
                           return static_cast<OnDemandTaskStateEnum>(event.taskState);
                         })
      .AddComputedColumn("taskType", kTaskType)
      .AddComputedColumn("taskName", kTaskName)
      .AddComputedColumn("taskId", kTaskId);
}

void SchemaDeclarer::DeclareTaskState() {
  DeclareComponentTable("TaskState");
  DeclareEnums<TaskStateEnum>();
  auto& table = DeclareEventTable<TaskStateChangedEvent>(kSeverityOfTaskState)
                    .AddMemberColumns(&TaskStateChangedEvent::taskState)
                    .AddComputedColumn("taskId", kTaskId)
                    .AddComputedColumn("taskType", kTaskType)
                    .AddComputedColumn("taskName", kTaskName);
  DeclareIndex(table, "TaskStateChangedEventTaskTypeIndex", "taskType");
}

}  // namespace bl::reporting
