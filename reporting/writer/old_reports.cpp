#include "reporting/writer/old_reports.h"

#include <sqlite3.h>

#include <algorithm>

#include "reporting/model/running_tasks.h"

namespace bl::reporting {

using sqlite_wrappers::EmptyLog;
using sqlite_wrappers::GetUsedSize;
using sqlite_wrappers::Savepoint;
using sqlite_wrappers::SqliteDb;
using sqlite_wrappers::SqliteError;
using sqlite_wrappers::Statement;

namespace {

constexpr std::int64_t kPiece = 2'000;  // rows or pages, which take some 20 ms
constexpr std::uint32_t kStatisticsDays = 32;

std::int64_t ReadNumber(SqliteDb& db, const std::string& sql) {
  return db.Prepare(sql).Step().GetInt64(0);
}

// Deleting an event makes SQLite look for its row in each of the tables that refer to events. Who
// has deleted the row does without. Has no effect inside a transaction.
class ForeignKeysOff {
 public:
  explicit ForeignKeysOff(SqliteDb& db) : m_db(db) { m_db.Exec("pragma foreign_keys=OFF;"); }
  ~ForeignKeysOff() {
    try {
      m_db.Exec("pragma foreign_keys=ON;");
    } catch (const std::exception&) {
    }
  }
  ForeignKeysOff(const ForeignKeysOff&) = delete;

 private:
  SqliteDb& m_db;
};

// The file of new rows grows by deleting, too, and a reader keeps it from being emptied: only the
// pages in use count.
std::int64_t CountRowsOverLimit(SqliteDb& db, std::uint64_t limit, std::uint64_t fileSize) {
  constexpr std::uint64_t kBytesPerRow = 200;
  constexpr std::uint64_t kFewestRows = 512;
  if (fileSize <= limit) return 0;
  EmptyLog(db);
  const std::uint64_t size = GetUsedSize(db);
  return size <= limit ? 0 : std::max((size - limit) / kBytesPerRow, kFewestRows);
}

// Rows get their numbers one after the other, and the oldest go first. Counting them would read the
// whole table.
std::int64_t EstimateRows(SqliteDb& db, const TableModel& table) {
  return ReadNumber(db, "select ifnull((select max(rowid) from " + table.Name() +
                            ") - (select min(rowid) from " + table.Name() + ") + 1, 0);");
}

// Touches the database no more once it may not go on.
class Removal {
 public:
  Removal(const ReportsDbModel& model, SqliteDb& db, const MayGoOn& mayGoOn)
      : m_model(model), m_db(db), m_mayGoOn(mayGoOn) {
    for (const auto& table : model.EventTables()) m_eventTables[table->Id()] = table.get();
  }

  void RemoveBefore(qon::FileTime oldest) {
    RemoveBefore(m_model.BaseTable(), oldest);
    for (const auto& table : m_model.PlainTables()) RemoveBefore(*table, oldest);
  }

  void RemoveBefore(const TableModel& table, qon::FileTime oldest) {
    if (table.TimeColumn().empty()) return;
    std::int64_t done = -1;
    while (m_goesOn) {
      const std::int64_t last = FindLastOld(table, done, static_cast<std::int64_t>(oldest));
      if (last == done) return;
      const std::int64_t deleted = DeletePiece([&] {
        return Delete(table, "rowid>? and rowid<=?", {done, last}, kPiece);
      });
      if (deleted < kPiece) done = last;
    }
  }

  // Visits to sites and sessions of programs can take more room than the reports, and must not push
  // these out. Large rows free more room than was expected: then fewer have to go.
  void RemoveOldest(std::int64_t rows, std::uint64_t sizeLimit) {
    while (m_goesOn && m_removed < rows && GetUsedSize(m_db) > sizeLimit) {
      if (DeletePiece([&] { return DeleteFromLargest(std::min(rows - m_removed, kPiece)); }) == 0) {
        return;
      }
    }
  }

  // The objects of a custom scan have no time of their own. They go with the report of the scan, or
  // they would fill the file in the end.
  void RemoveObjectsWithoutScan() {
    if (!m_goesOn || m_removedEvents == 0) return;
    m_db.Exec(
        "delete from CustomScanObjects where taskId not in "
        "(select taskId from ODSTaskStatisticsEvent);");
  }

  void FreePages() {
    if (m_removed == 0) return;
    std::int64_t before = 0;
    for (std::int64_t left; m_goesOn && (left = ReadNumber(m_db, "PRAGMA freelist_count;")) > 0;) {
      if (left == before) break;  // a file of a very old version keeps them
      before = left;
      m_db.Exec("PRAGMA incremental_vacuum(" + std::to_string(kPiece) + ");");
      m_goesOn = m_mayGoOn();
    }
    if (m_goesOn) EmptyLog(m_db);
  }

  // What else fills the file would cost all reports to come. Only others can have put it there.
  void CheckRest(std::uint64_t sizeLimit) {
    if (!m_goesOn || m_removedEvents == 0 || GetUsedSize(m_db) <= sizeLimit) return;
    if (ReadNumber(m_db, "select exists(select 1 from TaskEvent where id>0);")) return;
    throw SqliteError("the file is full without reports", SQLITE_CORRUPT);
  }

 private:
  using Values = std::initializer_list<std::int64_t>;

  template <class Action>
  std::int64_t DeletePiece(Action deleteRows) {
    const std::int64_t deleted = deleteRows();
    m_removed += deleted;
    if (deleted > 0) m_goesOn = m_mayGoOn();
    return deleted;
  }

  // Looks at one piece behind `last`, up to the first recent row. Rows are numbered as they come,
  // so that those behind a recent one are recent, too, whatever their time: malware may have set
  // the clock back to be rid of its detection. Rows from a clock that was ahead tell nothing of
  // others, and go with the first old one behind them. The "+" keeps SQLite from sorting all rows.
  std::int64_t FindLastOld(const TableModel& table, std::int64_t last, std::int64_t oldest) {
    Statement rows =
        m_db.Prepare("select rowid," + table.TimeColumn() + " from " + table.Name() +
                     " where rowid>? and +" + table.TimeColumn() + "<=? order by rowid limit ?;");
    rows.Bind(last).Bind(qon::GetCurrentUtcTime()).Bind(kPiece);
    while (rows.Step().HasRow() && rows.GetInt64(1) < oldest) last = rows.GetInt64(0);
    return last;
  }

  std::int64_t DeleteFromLargest(std::int64_t rows) {
    const TableModel* largest = &m_model.BaseTable();
    std::int64_t most = EstimateRows(m_db, *largest);
    for (const auto& table : m_model.PlainTables()) {
      if (table->TimeColumn().empty()) continue;
      const std::int64_t count = EstimateRows(m_db, *table);
      if (count > most) most = count, largest = table.get();
    }
    return Delete(*largest, "rowid>=? order by rowid", {0}, rows);
  }

  std::int64_t Delete(const TableModel& table, const std::string& condition, Values values,
                      std::int64_t most) {
    return &table == &m_model.BaseTable() ? DeleteEvents(condition, values, most)
                                          : DeleteRows(table, condition, values, most);
  }

  // Each event has its row in the one table that it names. What still runs keeps its row, which is
  // only updated later on.
  std::int64_t DeleteEvents(const std::string& condition, Values values, std::int64_t most) {
    std::vector<std::pair<std::int64_t, std::int64_t>> events;
    {
      Statement found =
          m_db.Prepare("select id,tableId from TaskEvent where id not in (" +
                       std::string(kEventsOfRunningTasks) + ") and " + condition + " limit ?;");
      for (const std::int64_t value : values) found.Bind(value);
      found.Bind(most);
      while (found.Step().HasRow()) events.emplace_back(found.GetInt64(0), found.GetInt64(1));
    }
    const ForeignKeysOff foreignKeysOff(m_db);
    Savepoint changes(m_db);
    for (const auto& [id, tableId] : events) {
      const auto table = m_eventTables.find(tableId);
      if (table != m_eventTables.end()) {
        m_db.Prepare("delete from " + table->second->Name() + " where TaskEvent_id=?;")
            .Bind(id)
            .StepDone();
      }
      m_db.Prepare("delete from TaskEvent where id=?;").Bind(id).StepDone();
    }
    changes.Release();
    m_removedEvents += events.size();
    return events.size();
  }

  std::int64_t DeleteRows(const TableModel& table, const std::string& condition, Values values,
                          std::int64_t most) {
    Statement statement =
        m_db.Prepare("delete from " + table.Name() + " where rowid in (select rowid from " +
                     table.Name() + " where " + condition + " limit ?);");
    for (const std::int64_t value : values) statement.Bind(value);
    statement.Bind(most).StepDone();
    return m_db.GetChanges();
  }

  const ReportsDbModel& m_model;
  std::unordered_map<std::int64_t, const TableModel*> m_eventTables;  // as the base table has them
  SqliteDb& m_db;
  const MayGoOn& m_mayGoOn;
  bool m_goesOn = true;
  std::int64_t m_removed = 0;
  std::int64_t m_removedEvents = 0;
};

}  // namespace

void RemoveOldReports(const ReportsDbModel& model, SqliteDb& db, const ReportsLimits& limits,
                      std::uint64_t fileSize, sqlite_wrappers::DatabaseAges& ages,
                      const MayGoOn& mayGoOn) {
  const std::uint32_t days = limits.days.value_or(~0u);
  const qon::FileTime oldest = ages.DaysAgo(db, days);
  const qon::FileTime oldestStatistics = ages.DaysAgo(db, std::min(days, kStatisticsDays));
  constexpr std::uint64_t kLeastMegabytes = 2;  // without any report it takes one and a half
  const std::uint64_t sizeLimit =
      std::max<std::uint64_t>(limits.megabytes.value_or(0), kLeastMegabytes) << 20;
  const std::int64_t surplus = limits.megabytes ? CountRowsOverLimit(db, sizeLimit, fileSize) : 0;

  Removal removal(model, db, mayGoOn);
  if (limits.days) removal.RemoveBefore(oldest);
  removal.RemoveOldest(surplus, sizeLimit);
  removal.RemoveObjectsWithoutScan();
  removal.RemoveBefore(model.DailyStatisticsTable(), oldestStatistics);
  removal.FreePages();
  if (surplus > 0) removal.CheckRest(sizeLimit);
}

}  // namespace bl::reporting
