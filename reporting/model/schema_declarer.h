// Declares the tables, enumerations, indices and event handlers of the reports database, area by
// area. All that it names is part of the file's format: names (misspelt ones too), numbers and the
// order of columns never change.
//
// To add a table, a column, an index or a value of an enumeration:
// 1. Raise GetSchemaVersion(). Users have files of the present version: the writer would take them
//    for damaged, as rows no longer fit, and delete all their reports.
// 2. Declare a new column behind the others, and let it be NULL: older rows have no value for it.
// 3. Say in kSchemaChanges, in database_file.cpp, which older tables are dropped. What is only
//    missing in older files is added there by itself.
// 4. Run the test of this folder. It writes the text of the new schema, which is kept here, and
//    shows whether files of each earlier version become the same. Their texts never change.
#pragma once

#include "reporting/model/records/tasks.h"
#include "reporting/model/reports_db_model.h"

namespace bl::reporting {

// Columns that come from the task of an event.
inline constexpr auto kTaskId = [](const auto&, const RowContext& row) { return row.task.taskId; };
inline constexpr auto kTaskType = [](const auto&, const RowContext& row) {
  return row.task.taskType;
};
inline constexpr auto kTaskName = [](const auto&, const RowContext& row) {
  return ShortTaskName(row.task.taskName);
};

inline constexpr auto kSeverityOfTaskState = []<class Event>(const Event& event) {
  const bool failed = event.taskState == decltype(event.taskState)::TaskFailed;
  return failed ? EventSeverityEnum::Hi : EventSeverityEnum::Normal;
};

class SchemaDeclarer {
 public:
  explicit SchemaDeclarer(ReportsDbModel& model) : m_model(model), m_programs(model.m_programs) {}

  void DeclareAll();

 private:
  void DeclareCommon();
  void DeclareNetworkAttackBlocker();
  void DeclareUpdater();
  void DeclareInstantMessenger();
  void DeclareFirewall();
  void DeclareAntibanner();
  void DeclareAntispam();
  void DeclareAntimalware();
  void DeclareOnAccessScan();
  void DeclareOnDemandScan();
  void DeclareSystemWatcher();
  void DeclareApplicationControl();
  void DeclareDefaultDeny();
  void DeclareWebAV();
  void DeclareMailAV();
  void DeclareFerrin();
  void DeclareParentalControl();
  void DeclareParentalControlEvents();
  void DeclareParentalControlSessions();
  void DeclareWebSiteStatistics();
  void DeclareMireBackup();
  void DeclareDoNotTrack();
  void DeclarePupware();
  void DeclareInstallationAssistant();
  void DeclareDorq();
  void DeclareTaskState();
  void DeclareProtectionStatistics();

  // The event tables that follow belong to this component.
  void DeclareComponentTable(std::string name) {
    m_model.m_componentTables.push_back({std::move(name), {}});
  }

  template <class... Enums>
  void DeclareEnums() {
    (m_model.m_enums.push_back(&ModelOf(Enums())), ...);
  }

  void DeclareIndex(const TableModel& table, const std::string& name, const char* columns,
                    bool unique = false) {
    m_model.m_indices.push_back({name, table.Name(), columns, unique});
  }

  // An event table that gets its rows only from handlers.
  template <class Record>
  Table<Record>& RegisterEventTable(const std::string& name) {
    const std::uint32_t id = GetTableId(name);
    m_model.m_eventTableEnum.AddValue(name, static_cast<std::int32_t>(id));
    m_model.m_componentTables.back().tableIds.push_back(id);
    return AddTable(m_model.m_eventTables,
                    std::make_unique<Table<Record>>(name, m_model.m_baseTable.get(), id));
  }

  // The table of one kind of event, named like its record. Each event gets a row.
  template <class Record, class Severity>
  Table<Record>& DeclareEventTable(Severity severity) {
    Table<Record>& table = RegisterEventTable<Record>(Record::Type().name).SetSeverity(severity);
    AddEventHandler<Record>([&table](const ReportTaskInfo& task, const Record& event) {
      return table.MakeEventInsert(task, event);
    });
    return table;
  }

  template <class Record>
  Table<Record>& DeclareTable(const std::string& name) {
    return AddTable(m_model.m_plainTables, std::make_unique<Table<Record>>(name));
  }

  // Handlers of one kind of event run in the order of their declaration.
  template <class Record, class Handler>
  void AddEventHandler(Handler handler) {
    m_model.m_eventHandlers[Record::serid].push_back(
        [handler](const ReportTaskInfo& task, qon::RecordRef event) -> DbOperation {
          return handler(task, *event.As<Record>());
        });
  }
  // Accumulators see every event, those too that are not to be written.
  template <class Record, class Accumulator>
  void AddStatisticsAccumulator(Accumulator accumulate) {
    m_model.m_statisticsAccumulators[Record::serid].push_back(
        [accumulate](const ReportTaskInfo& task, qon::RecordRef event) {
          accumulate(task, *event.As<Record>());
        });
  }
  template <class Writer>
  std::shared_ptr<Writer> AddStatisticsWriter(std::shared_ptr<Writer> writer) {
    m_model.m_statisticsWriters.push_back(writer);
    return writer;
  }

  // Events of several components share a record; the table gets those that pass the filter.
  template <class Record, class Filter>
  void AddFilteredEvents(const Table<Record>& table, Filter filter) {
    AddEventHandler<Record>([&table, filter](const ReportTaskInfo& task, const Record& event) {
      return filter(task) ? table.MakeEventInsert(task, event) : DbOperation();
    });
  }

  // The task's id as the last column, with an index for those who look a task's rows up.
  template <class Record>
  void AddTaskIdColumn(Table<Record>& table) {
    table.AddComputedColumn("taskId", kTaskId);
    DeclareIndex(table, table.Name() + "TaskIdIndex", "taskId");
  }

  // The two tables in which a component reports failures and states of its task. A monitoring task
  // runs all the time, an on-demand task runs to an end.
  using TaskFilter = std::function<bool(const ReportTaskInfo&)>;
  static TaskFilter IsTaskType(std::u16string_view type) {
    return [type](const ReportTaskInfo& task) { return task.taskType == type; };
  }
  Table<TaskStateChangedEvent>& DeclareComponentTaskEvents(const std::string& component,
                                                           const TaskFilter& isItsTask);
  void DeclareMonitoringTaskEvents(const std::string& component, std::u16string_view type);
  Table<TaskStateChangedEvent>& DeclareOnDemandTaskEvents(const std::string& component,
                                                          const TaskFilter& isItsTask);

  template <class Event, class Object, class Severity>
  Table<Event>& DeclareDetection(const Table<Object>& object, Severity severity);
  template <class Object>
  void DeclareDetectionTables(const Table<Object>& object, bool withTaskId);

  template <class Event>
  void DeclareDetectedProgram();
  template <class Row>
  auto CountPupwareRows(Table<Row>& table, const char* update);
  template <class StartAction, class EndAction, class Usage>
  Table<Usage>& DeclareUsageTable(const std::string& name);
  template <class Start, class End, class Usage>
  void AddSessions(Table<Usage>& table);
  template <class Event, class... Members>
  void DeclareMailEvent(EventSeverityEnum severity, Members... members);

  // Columns for the program that an event names by a number.
  template <class Event>
  auto ProcessName(std::uint64_t Event::*id) const {
    return [&programs = m_programs, id](const Event& event) {
      return programs.OfProcess(event.*id).name;
    };
  }
  template <class Event>
  auto ProcessPath(std::uint64_t Event::*id) const {
    return [&programs = m_programs, id](const Event& event) {
      return programs.OfProcess(event.*id).path;
    };
  }
  // NULL for an unknown process.
  template <class Event>
  auto KnownProcessName(std::uint64_t Event::*id) const {
    return [&programs = m_programs, id](const Event& event) -> std::optional<std::u16string> {
      const auto process = programs.FindProcess(event.*id);
      return process ? std::optional(process->name) : std::nullopt;
    };
  }
  template <class Event>
  auto ApplicationName(std::uint64_t Event::*id) const {
    return [&programs = m_programs, id](const Event& event) {
      return programs.OfApplication(event.*id).name;
    };
  }
  template <class Event>
  auto ApplicationPath(std::uint64_t Event::*id) const {
    return [&programs = m_programs, id](const Event& event) {
      return programs.OfApplication(event.*id).path;
    };
  }
  // For events with a process or, without one, the path of its image.
  auto ProgramName() const {
    return [&programs = m_programs](const auto& event) {
      const auto process = programs.FindProcess(event.processId.value_or(0));
      return process ? process->name : programs.OfPath(event.imagePath).name;
    };
  }
  auto ProgramPath() const {
    return [&programs = m_programs](const auto& event) {
      const auto process = programs.FindProcess(event.processId.value_or(0));
      return process ? process->path : event.imagePath;
    };
  }

  template <class Record>
  static Table<Record>& AddTable(ReportsDbModel::TableList& list,
                                 std::unique_ptr<Table<Record>> table) {
    Table<Record>& added = *table;
    list.push_back(std::move(table));
    return added;
  }

  ReportsDbModel& m_model;
  const Programs& m_programs;
};

}  // namespace bl::reporting
