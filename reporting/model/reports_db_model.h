// The reports database as code declares it. The file, its upgrades and its rows all follow from
// this model, which is complete when it is made and doesn't change afterwards.
//
// How a writer uses it:
//
//   ReportsDbModel model(productVersion, lookups);
//
//   // At the start, on a connection with ApplyConnectionPragmas:
//   if (isNewFile) model.CreateSchema(db);
//   else if (!model.IsSchemaCurrent(db)) upgraded = model.UpgradeSchema(db);
//   FixInterruptedTaskStates(db);
//
//   // For each published event, in the publisher's thread and without a lock:
//   model.AccumulateStatistics(task, event);
//   queue.push_back(model.MakeOperations(task, event));
//
//   // For each batch, in one transaction:
//   for (const auto& event : batch) for (const DbOperation& operation : event) operation(db);
//   for (const auto& statistics : model.StatisticsWriters()) statistics->Write(db);
//   // and when it is committed:
//   model.ForgetWrittenStatistics();
//
// MakeOperations and AccumulateStatistics throw what is wrong with an event. Operations throw
// SqliteError, 19 (constraint) among them for an event that breaks a unique index. They may run
// again after a rollback, so that a failed batch can be repeated with a Savepoint around each
// event. Statistics that a batch has written stay in memory until they are forgotten: a rolled back
// batch loses none.
//
// Whoever limits the database deletes by `id` and TimeColumn() from BaseTable(), whose rows take
// their event's row along (EventTables()), and by TimeColumn() from DailyStatisticsTable() and
// PlainTables().
#pragma once

#include <memory>
#include <unordered_map>

#include "platform/qon/thread_pool.h"
#include "reporting/model/programs.h"
#include "reporting/model/table_model.h"

namespace bl::reporting {

// Counts that are kept in memory and added to rows at the end of each batch.
class StatisticsWriter {
 public:
  virtual ~StatisticsWriter() = default;
  virtual void Write(sqlite_wrappers::SqliteDb& db) = 0;
  // What Write has written is in the database.
  virtual void Forget() = 0;
  // All counts are to go, written or not.
  virtual void Clear() = 0;
};

// Holds the ids of a component's event tables, for readers that show one component.
struct ComponentTable {
  std::string name;
  std::vector<std::uint32_t> tableIds;
};

struct IndexModel {
  std::string name;
  std::string table;
  std::string columns;  // separated by commas
  bool unique = false;

  // The text behind "create index ".
  std::string Text() const { return name + " on " + table + "(" + columns + ")"; }
};

// The fixed number of an event table. Throws for a name that has none.
std::uint32_t GetTableId(std::string_view tableName);

class ReportsDbModel {
 public:
  using TableList = std::vector<std::unique_ptr<TableModel>>;

  ReportsDbModel(std::u16string productVersion, ApplicationLookups lookups);
  ReportsDbModel(const ReportsDbModel&) = delete;
  ReportsDbModel& operator=(const ReportsDbModel&) = delete;

  // Events. One that no table wants is no error.
  void AccumulateStatistics(const ReportTaskInfo& task, qon::RecordRef event) const;
  std::vector<DbOperation> MakeOperations(const ReportTaskInfo& task, qon::RecordRef event) const;
  const std::vector<std::shared_ptr<StatisticsWriter>>& StatisticsWriters() const {
    return m_statisticsWriters;
  }
  void ForgetWrittenStatistics() const;
  void ClearStatistics() const;

  // The file.
  static const char* GetSchemaVersion() { return "49"; }
  bool IsSchemaCurrent(sqlite_wrappers::SqliteDb& db) const;
  // Creates whatever is missing, and adds a row to the table of versions.
  void CreateSchema(sqlite_wrappers::SqliteDb& db) const;
  // False for a file that is not older than this model; it is unchanged then. One to which others
  // could write gets its schema anew though it is of this version.
  bool UpgradeSchema(sqlite_wrappers::SqliteDb& db, bool couldOthersWrite = false) const;

  // Tables.
  const TableModel& BaseTable() const { return *m_baseTable; }
  const TableModel& DailyStatisticsTable() const { return *m_dailyStatisticsTable; }
  const TableList& EventTables() const { return m_eventTables; }
  const TableList& PlainTables() const { return m_plainTables; }
  // Among the event tables and the plain ones. Throws for any other name.
  const TableModel& FindTable(std::string_view name) const;

 private:
  friend class SchemaDeclarer;

  using EventHandler = std::function<DbOperation(const ReportTaskInfo&, qon::RecordRef)>;
  using StatisticsAccumulator = std::function<void(const ReportTaskInfo&, qon::RecordRef)>;
  template <class Function>
  using ByEventType = std::unordered_map<qon::SerialId, std::vector<Function>>;

  template <class Function>
  static const std::vector<Function>& Find(const ByEventType<Function>& all, qon::RecordRef event);

  std::vector<const TableModel*> ReportTables() const;
  void DropAllButReports(sqlite_wrappers::SqliteDb& db) const;

  const std::u16string m_productVersion;
  const Programs m_programs;
  std::unique_ptr<TableModel> m_baseTable;
  std::unique_ptr<TableModel> m_dailyStatisticsTable;
  std::vector<const EnumModel*> m_enums;
  EnumModel m_eventTableEnum{"TaskEventEnum"};
  TableList m_eventTables;
  TableList m_plainTables;
  std::vector<ComponentTable> m_componentTables;
  std::vector<IndexModel> m_indices;
  ByEventType<EventHandler> m_eventHandlers;
  ByEventType<StatisticsAccumulator> m_statisticsAccumulators;
  std::vector<std::shared_ptr<StatisticsWriter>> m_statisticsWriters;
};

// Below "%Report%". Throws when the host doesn't know where that is.
std::u16string GetReportsDatabasePath(qon::IEnvironment& environment);
// Run on every connection to the database before anything else.
void ApplyConnectionPragmas(sqlite_wrappers::SqliteDb& db,
                            sqlite_wrappers::OpenMode mode = sqlite_wrappers::OpenMode::kCreate);
// Whether others have given a table what no version has: rules that refuse reports, or compute
// something for each row. Checks, which are only text, are ignored from now on.
bool HasForeignRules(sqlite_wrappers::SqliteDb& db);
// Marks the tasks as stopped that were running when the product ended.
void FixInterruptedTaskStates(sqlite_wrappers::SqliteDb& db);

}  // namespace bl::reporting
