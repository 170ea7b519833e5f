#include "reporting/writer/reports_database.h"

#include <sqlite3.h>

#include <algorithm>

#include "platform/windows/last_error.h"
#include "qon/exception.h"
#include "qon/filesystem.h"
#include "qon/number_text.h"
#include "qon/trace.h"
#include "reporting/writer/reports_folder.h"
#include "wud_platform/bl/module_tracer.h"

namespace bl::reporting {

using sqlite_wrappers::EmptyLog;
using sqlite_wrappers::IsDamage;
using sqlite_wrappers::Savepoint;
using sqlite_wrappers::SqliteDb;
using sqlite_wrappers::SqliteError;
using sqlite_wrappers::Statement;

namespace {

constexpr const char* kSource = "reporting\\reports_writer";
constexpr std::uint64_t kBytesPerRow = 200;
constexpr std::uint64_t kFewestRows = 512;
constexpr std::uint32_t kStatisticsDays = 32;

template <class... Codes>
bool HasCode(const SqliteError& error, Codes... codes) {
  return (... || (error.PrimaryCode() == codes));
}

// A lock, a full disk, a missing right, no memory or no free handle: these may pass, and the file
// must stay.
bool IsCauseOutside(const SqliteError& error) {
  return !IsDamage(error) && HasCode(error, SQLITE_BUSY, SQLITE_LOCKED, SQLITE_NOMEM, SQLITE_FULL,
                                     SQLITE_IOERR, SQLITE_CANTOPEN, SQLITE_READONLY);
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

}  // namespace

ReportsDatabase::ReportsDatabase(const ReportsDbModel& model, std::u16string path,
                                 qon::ITracer* tracer, ProtectFile protectFile, qon::Event& stop)
    : m_model(model),
      m_path(std::move(path)),
      m_walPath(m_path + u"-wal"),
      m_tracer(tracer),
      m_protectFile(std::move(protectFile)),
      m_stop(stop) {
  for (const auto& table : model.EventTables()) {
    m_eventTables.emplace(GetTableId(table->Name()), table->Name());
  }
}

bool ReportsDatabase::Start() {
  try {
    OpenOrCreate();
    return true;
  } catch (const SqliteError& error) {
    Close();
    if (!IsCauseOutside(error)) throw;
    QON_TRACE(m_tracer, 300) << "Cannot open reports now: " << error;
    return false;
  } catch (...) {
    Close();
    throw;
  }
}

void ReportsDatabase::OpenOrCreate() {
  const windows::File folder = SecureReportsFolder(m_path, m_tracer.Get());
  try {
    if (qon::filesystem::CheckExists(m_path) == qon::sOk) {
      OpenExisting();
    } else {
      QON_TRACE(m_tracer, 700) << "Creating new reports database: " << m_path;
      Create();
    }
  } catch (const SqliteError& error) {
    if (!IsDamage(error)) throw;
    QON_TRACE(ModuleTracer(), 300) << "bl\tCannot create db for reports, trying to repair" << error;
    Replace();
  }
}

void ReportsDatabase::Create() {
  Open();
  try {
    m_model.CreateSchema(*m_db);
  } catch (...) {
    Close();
    throw;
  }
  m_protectFile(m_walPath);
}

void ReportsDatabase::OpenExisting() {
  QON_TRACE(m_tracer, 700) << "Opening existing reports database: " << m_path;
  // Whoever ends in order leaves no file of new rows.
  if (qon::filesystem::CheckExists(m_walPath) == qon::sOk) m_isSuspect = true;
  Open();
  if (!m_model.IsSchemaCurrent(*m_db) && !Upgrade()) {
    QON_TRACE(m_tracer, 700) << "Version is incompatible, recovering: " << m_path;
    Replace();
  }
  m_protectFile(m_walPath);
  FixInterruptedTaskStates(*m_db);
}

bool ReportsDatabase::Upgrade() {
  QON_TRACE(m_tracer, 700) << "Version is incompatible, converting: " << m_path;
  try {
    m_model.UpgradeSchema(*m_db);
  } catch (const SqliteError& error) {
    QON_TRACE(ModuleTracer(), 300) << "bl\tCannot convert db for reports " << error;
    if (IsCauseOutside(error)) throw;
    return false;
  }
  Open();
  return m_model.IsSchemaCurrent(*m_db);  // another process may have been faster
}

std::unique_ptr<SqliteDb> ReportsDatabase::Connect() const {
  const windows::File folder = SecureReportsFolder(m_path, m_tracer.Get());
  auto db = std::make_unique<SqliteDb>(m_path, m_tracer);
  ApplyConnectionPragmas(*db);
  return db;
}

void ReportsDatabase::Open() {
  constexpr std::uint32_t kPause = 1000;
  // Only the start of the product waits for other users of the file. Later on others would wait,
  // too, and there is always a next time.
  const int attempts = std::exchange(m_attempts, 1);
  m_db.reset();
  for (int attempt = 1; !m_db; ++attempt) {
    try {
      m_db = Connect();
    } catch (const SqliteError& error) {
      QON_TRACE(m_tracer, 300) << "Failed to open connection: " << error;
      if (!HasCode(error, SQLITE_BUSY) || attempt == attempts) throw;
      QON_TRACE(m_tracer, 500) << "Waiting next try";
      if (m_stop.Wait(kPause) == windows::WaitResult::kSignalled) throw;
    }
  }
  m_protectFile(m_path);
}

void ReportsDatabase::Replace() {
  Remove();
  Create();
}

void ReportsDatabase::Remove() {
  const windows::File folder = SecureReportsFolder(m_path, m_tracer.Get());
  m_db.reset();
  const qon::result_t removed = sqlite_wrappers::RemoveDatabase(m_path);
  if (!qon::QON_SUCCEEDED(removed)) {
    QON_TRACE(m_tracer, 500) << "Failed to remove database, error = " << qon::ResultText{removed};
    Open();
    throw qon::ResultCodeException(kSource, 0, removed, u"Failed to remove database");
  }
  m_isSuspect = false;
  QON_TRACE(m_tracer, 700) << "Database file removed";
}

bool ReportsDatabase::IsDamaged() {
  try {
    const std::shared_ptr<SqliteDb> db = Connect();
    {
      std::scoped_lock lock(m_checkLock);
      m_check = db;
    }
    const std::u16string found = db->Prepare("PRAGMA quick_check(1);").Step().GetColumnText16(0);
    QON_TRACE(m_tracer, 500) << "Checked reports: " << found;
    // Other findings are rows that lack a value: an upgraded file has them.
    return found.starts_with(u"*** in database");
  } catch (const SqliteError& error) {
    QON_TRACE(m_tracer, 300) << "Cannot check reports: " << error;
    return IsDamage(error);
  }
}

void ReportsDatabase::InterruptCheck() {
  std::scoped_lock lock(m_checkLock);
  if (const auto db = m_check.lock()) db->Interrupt();
}

void ReportsDatabase::EndSuspicion(bool isDamaged) {
  // Somebody may have replaced the file meanwhile.
  if (std::exchange(m_isSuspect, false) && isDamaged) Replace();
}

void ReportsDatabase::Clear() {
  try {
    if (!m_db) OpenOrCreate();
    DropReports();
  } catch (const SqliteError& error) {
    // Clearing takes room on the disk at first.
    if (!IsDamage(error) && !HasCode(error, SQLITE_FULL, SQLITE_IOERR)) throw;
    QON_TRACE(m_tracer, 500) << "Trying to repair reports after error: " << error.Code();
    Remove();
    Start();  // later on, if there is still no room
  }
  m_model.ClearStatistics();
}

void ReportsDatabase::DropReports() {
  const auto drop = [this](const TableModel& table) {
    m_db->Exec("drop table " + table.Name() + ";");
  };
  Savepoint changes(*m_db);
  for (const auto& table : m_model.PlainTables()) drop(*table);
  for (const auto& table : m_model.EventTables()) drop(*table);
  drop(m_model.BaseTable());
  m_db->Exec("PRAGMA incremental_vacuum;");
  m_model.CreateSchema(*m_db);
  changes.Release();
  EmptyLog(*m_db);
}

void ReportsDatabase::ApplyLimits(const ReportsLimits& limits) {
  if (!m_db) return;
  try {
    try {
      DeleteOldRows(limits);
    } catch (const SqliteError& error) {
      if (!IsDamage(error)) throw;
      QON_TRACE(m_tracer, 300) << "Cannot vacuum db for reports, trying to repair: " << error;
      Replace();
    }
  } catch (...) {
    qon::ManageException(m_tracer.Get(), "Cannot vacuum db for reports");
  }
}

void ReportsDatabase::DeleteOldRows(const ReportsLimits& limits) {
  const std::int64_t tooMany = limits.megabytes ? CountRowsOverLimit(*limits.megabytes) : 0;
  std::int64_t events = 0, others = 0;
  if (limits.days) {
    const qon::FileTime oldest = m_ages.DaysAgo(*m_db, *limits.days);
    events = DeleteEvents("timestamp<?", static_cast<std::int64_t>(oldest));
    for (const auto& table : m_model.PlainTables()) others += DeleteRowsBefore(*table, oldest);
  }
  if (tooMany > events) {
    events +=
        DeleteEvents("id in (select id from TaskEvent order by id limit ?)", tooMany - events);
  }
  // The objects of a custom scan have no time of their own. They go with the report of the scan, or
  // they would fill the file in the end.
  if (events > 0) {
    m_db->Exec(
        "delete from CustomScanObjects where taskId not in "
        "(select taskId from ODSTaskStatisticsEvent);");
  }
  others += DeleteRowsBefore(m_model.DailyStatisticsTable(),
                             m_ages.DaysAgo(*m_db, std::min(limits.days.value_or(~0u),
                                                            kStatisticsDays)));
  if (events + others == 0) return;
  m_db->Exec("PRAGMA incremental_vacuum;");
  EmptyLog(*m_db);
}

// Counts the pages in use. The file of new rows grows by deleting, too, and a reader keeps it from
// being emptied.
std::int64_t ReportsDatabase::CountRowsOverLimit(std::uint64_t megabytes) const {
  constexpr std::uint64_t kLeastMegabytes = 2;  // without any report it takes one and a half
  const std::uint64_t limit = std::max(megabytes, kLeastMegabytes) << 20;
  if (GetSize() <= limit) return 0;
  EmptyLog(*m_db);
  const auto read = [this](const char* pragma) {
    return static_cast<std::uint64_t>(m_db->Prepare(pragma).Step().GetInt64(0));
  };
  const std::uint64_t size =
      (read("PRAGMA page_count;") - read("PRAGMA freelist_count;")) * read("PRAGMA page_size;");
  return size <= limit ? 0 : std::max((size - limit) / kBytesPerRow, kFewestRows);
}

// Each event has its row in the one table that it names.
std::int64_t ReportsDatabase::DeleteEvents(const std::string& condition, std::int64_t value) {
  const ForeignKeysOff foreignKeysOff(*m_db);
  Savepoint changes(*m_db);
  {
    Statement events = m_db->Prepare("select id,tableId from TaskEvent where " + condition);
    events.Bind(value);
    while (events.Step().HasRow()) {
      const auto table = m_eventTables.find(events.GetInt64(1));
      if (table == m_eventTables.end()) continue;
      m_db->Prepare("delete from " + table->second + " where TaskEvent_id=?;")
          .Bind(events.GetInt64(0))
          .StepDone();
    }
  }
  m_db->Prepare("delete from TaskEvent where " + condition).Bind(value).StepDone();
  const std::int64_t deleted = m_db->GetChanges();
  changes.Release();
  return deleted;
}

std::int64_t ReportsDatabase::DeleteRowsBefore(const TableModel& table, qon::FileTime time) {
  if (table.TimeColumn().empty()) return 0;
  m_db->Prepare("delete from " + table.Name() + " where " + table.TimeColumn() + "<?;")
      .Bind(time)
      .StepDone();
  return m_db->GetChanges();
}

std::uint64_t ReportsDatabase::GetSize() const { return sqlite_wrappers::GetDatabaseSize(m_path); }

void ReportsDatabase::Protect() const {
  m_protectFile(m_path);
  m_protectFile(m_walPath);
}

}  // namespace bl::reporting
