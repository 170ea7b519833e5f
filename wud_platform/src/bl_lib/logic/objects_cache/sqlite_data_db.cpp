/*
 * Owns the connection to a cache file: opens or creates it, runs actions in transactions and keeps
 * the file within limits of size, age and number. Actions pass through RunTransaction, which opens
 * a closed connection again and replaces a damaged file with an empty one before it retries once.
 * Initialize comes first and starts the timed check, which calls FitInLimits and from there the
 * derived class's DeleteByLimits. One lock guards the connection, and nested calls take it again,
 * so it has to be recursive.
 */
#include "sqlite_data_db.h"

#include <sqlite3.h>

#include <algorithm>
#include <limits>

#include "common/own_folder.h"
#include "common/sqlite_file.h"
#include "common/system_owned.h"
#include "platform/qon/thread_pool.h"
#include "platform/windows/last_error.h"
#include "qon/datetime.h"
#include "qon/exception.h"
#include "qon/filesystem.h"
#include "qon/number_text.h"
#include "qon/trace.h"
#include "qon/utf.h"

namespace bl {

using qon::result_t;
using sqlite_wrappers::SqliteError;

namespace {

constexpr const char* kSource = "include\\wud_platform/common/sqlite_data_db";
// In milliseconds: 15 minutes between regular checks, and 5 minutes from a change to its check.
constexpr std::uint32_t kCheckInterval = 900'000;
constexpr std::uint32_t kCheckAfterChanges = 300'000;

// So that a full file is not trimmed after each write.
std::uint64_t EvictionBatch(std::uint64_t records) {
  return std::min<std::uint64_t>(records / 10, 10'000);
}

}  // namespace

// The check calls back into this object and, through DeleteByLimits, into the derived class. A
// derived destructor therefore has to stop the checks before its own part is gone.
SqliteDataDb::SqliteDataDb(qon::IServiceLocator* locator, std::u16string path,
                           SqliteDataDbLimits limits, bool journal)
    : m_path(std::move(path)),
      m_limits(limits),
      m_journal(journal),
      m_tracer(qon::CreatePrefixedTracer(locator, "SqliteDataDb")),
      m_limitsCheck(locator, [this] { FitInLimits(); }) {
  // Without a timer the file would grow for ever.
  qon::objptr_t<qon::ITimer> timer;
  qon::CheckResult(locator->GetService(qon::ITimer::iid, 0, timer.RefVoid()), kSource, 46);
}

result_t SqliteDataDb::Initialize() {
  std::scoped_lock lock(m_lock);
  try {
    const result_t opened = OpenOrCreate();
    if (qon::QON_SUCCEEDED(opened)) m_limitsCheck.Start(kCheckInterval);
    return opened;
  } catch (const SqliteError& error) {
    QON_TRACE(m_tracer, 300) << "Cannot create db for objects cache, turning off objects cache:"
                             << error.what();
    m_db.reset();
    if (m_damage.IsDamage(error)) RemoveDatabaseFiles();
    if (error.PrimaryCode() == SQLITE_IOERR) {
      QON_TRACE(m_tracer, 300) << " Sqlite IO Error: " << error.Code();
    }
    return qon::ManageException(m_tracer.Get(), 300, "");
  } catch (...) {
    m_db.reset();
    return qon::ManageException(m_tracer.Get(), 300,
                                "Cannot create db for objects cache, turning off objects cache");
  }
}

result_t SqliteDataDb::OpenOrCreate() {
  if (const result_t prepared = PrepareFolder(); !qon::QON_SUCCEEDED(prepared)) return prepared;
  // What belongs to somebody else goes before the check for existence, so that a removed file
  // counts as absent and is created anew.
  if (const result_t removed = RemoveForeign(m_path); !qon::QON_SUCCEEDED(removed)) return removed;
  LeaveSharedFiles();
  const result_t exists = qon::filesystem::CheckExists(m_path);
  if (!qon::QON_SUCCEEDED(exists)) {
    return qon::TraceFailedResult(m_tracer.Get(), kSource, 89, "rc", exists);
  }
  if (exists == qon::sOk) {
    QON_TRACE(m_tracer, 700) << "Opening existing objects cache database: " << m_path;
    OpenExisting();
  } else {
    QON_TRACE(m_tracer, 700) << "Creating new objects cache database: " << m_path;
    OpenConnection();
    TryCreateTables();
  }
  return qon::sOk;
}

// Users could put something beside the cache until now. Whoever has given one of its files a second
// name, or the name of one to another file, keeps it as it is.
void SqliteDataDb::LeaveSharedFiles() const {
  const char16_t* const sides[] = {u"-shm", u"-wal", u""};
  for (const char16_t* side : sides) RemoveForeign(m_path + side);
  const auto isShared = [this](const char16_t* side) { return HasSecondName(m_path + side); };
  if (std::none_of(std::begin(sides), std::end(sides), isShared)) return;
  // All three go together, as a log belongs to one state of its file. The file is last in the
  // list, so an interrupted run leaves no log without it. Only these names go; the content stays
  // under the other one.
  for (const char16_t* side : sides) qon::filesystem::DeleteFile(m_path + side);
}

result_t SqliteDataDb::PrepareFolder() const {
  const std::u16string folder(qon::filesystem::GetParentPath(m_path));
  const result_t exists = qon::filesystem::CheckExists(folder);
  if (!qon::QON_SUCCEEDED(exists)) {
    return qon::TraceFailedResult(m_tracer.Get(), kSource, 80, "rc", exists);
  }
  if (exists == qon::sOk) return qon::sOk;
  QON_TRACE(m_tracer, 700) << folder << " not exists";
  const result_t created = MakeOwnFolder(folder);
  if (qon::QON_SUCCEEDED(created)) return qon::sOk;
  const std::string message =
      "Cannot create folder for objects cache, error: " + std::to_string(windows::GetLastError()) +
      "; code: " + qon::ToUtf8(qon::HexText16(created));
  return qon::TraceFailedResult(m_tracer.Get(), kSource, 85, "rc", created, message);
}

void SqliteDataDb::OpenExisting() {
  try {
    OpenConnection();
  } catch (const SqliteError& error) {
    // Other errors, such as a file that another connection has locked, must not cost the stored
    // values.
    if (!m_damage.IsDamage(error)) throw;
    QON_TRACE(m_tracer, 300) << "Cannot open db for objects cache, trying to repair:"
                             << error.what();
    qon::Check(Repair(), kSource, 117);
  }
}

void SqliteDataDb::OpenConnection() {
  // The old connection holds an exclusive lock that would keep the new one out.
  m_db.reset();
  try {
    auto db = std::make_unique<SqliteDb>(m_path, m_tracer);
    qon::Check(!IsForeign(m_path), kSource, 0);  // from now on nobody can exchange it
    ApplyPragmas(*db);
    KeepAges(*db);
    // Assigned last, so a failure on the way leaves m_db null, and the next RunTransaction tries
    // to open the file again.
    m_db = std::move(db);
  } catch (const SqliteError& error) {
    QON_TRACE(m_tracer, 300) << "Failed to open connection: " << error.what();
    throw;
  }
}

// The write-ahead log stays without a journal, too: a process that is killed while it writes into
// the file itself leaves it damaged. It may also leave a long log, which the first change takes
// into the file: by then it has to be said whether that waits for the disk.
void SqliteDataDb::ApplyPragmas(SqliteDb& db) const {
  // The order matters. With exclusive locking set before the log is first used, SQLite needs no
  // shared memory file. Auto-vacuum and encoding are settled while the database is empty, so they
  // come before the switch to WAL, which writes to it.
  db.Exec("PRAGMA locking_mode = EXCLUSIVE;");
  db.Exec(m_journal ? "PRAGMA synchronous = NORMAL;" : "PRAGMA synchronous = OFF;");
  db.Exec("PRAGMA auto_vacuum = INCREMENTAL;");
  db.Exec("PRAGMA journal_size_limit = 0;");
  db.Exec("PRAGMA encoding = 'UTF-8';");
  db.Exec("PRAGMA temp_store = MEMORY;");
  db.Exec("PRAGMA journal_mode = WAL;");
}

// The values can be read on a full disk, too.
void SqliteDataDb::KeepAges(SqliteDb& db) {
  try {
    m_ages.Keep(db);
  } catch (const SqliteError& error) {
    QON_TRACE(m_tracer, 300) << "Failed to keep the time of the age limit: " << error.what();
  }
}

void SqliteDataDb::TryCreateTables() {
  try {
    CreateTables(*m_db);
  } catch (...) {
    qon::ManageException(m_tracer.Get(), 300, "Failed to create tables");
  }
}

bool SqliteDataDb::Repair() {
  m_db.reset();
  const bool removed = RemoveDatabaseFiles();
  // Opens the file even when it could not be removed, so that the cache stays usable. The result
  // false then tells that the old content is still there.
  OpenConnection();
  if (removed) TryCreateTables();
  return removed;
}

bool SqliteDataDb::RemoveDatabaseFiles() const {
  const result_t removed = sqlite_wrappers::RemoveDatabase(m_path);
  if (!qon::QON_SUCCEEDED(removed)) {
    QON_TRACE(m_tracer, 500) << "Failed to remove database, error = " << removed;
    return false;
  }
  QON_TRACE(m_tracer, 700) << "Database file removed: " << m_path;
  return true;
}

// There may be room by now for the file that was to replace a damaged one.
bool SqliteDataDb::Reopen() {
  try {
    return qon::QON_SUCCEEDED(OpenOrCreate());
  } catch (const std::exception&) {
    return false;
  }
}

// The action can run twice, the second time on an empty file, so it must bear repetition. A full
// disk, or an error that is no damage, does not get the file replaced.
result_t SqliteDataDb::RunTransaction(const Action& action, RunOptions options) {
  std::scoped_lock lock(m_lock);
  if (!m_db && !Reopen()) return qon::eNotInitialized;
  try {
    return RunOnce(action, options);
  } catch (const SqliteError& error) {
    if (options.inTransaction) Rollback();
    if (error.PrimaryCode() == SQLITE_FULL) {
      QON_TRACE(m_tracer, 300) << "Disk or database is full";
      return qon::eUnspecified;
    }
    if (!m_damage.IsDamage(error)) throw;
    QON_TRACE(m_tracer, 500) << "Trying to repair cache after error: " << error.Code();
    // Repairs even when no retry is allowed, so that the next call finds a fresh file. The retry
    // forbids another one, so lasting damage cannot lead to a loop.
    if (!Repair() || !options.retry) return qon::eUnspecified;
  } catch (...) {
    if (options.inTransaction) Rollback();
    throw;
  }
  QON_TRACE(m_tracer, 700) << "Retrying transaction on fresh db";
  return RunTransaction(action, {.retry = false});
}

result_t SqliteDataDb::RunOnce(const Action& action, const RunOptions& options) {
  if (options.inTransaction) m_db->Exec("begin transaction;");
  const result_t result = action(*m_db);
  m_damage.OnSuccess();
  if (options.inTransaction) {
    if (qon::QON_SUCCEEDED(result)) {
      m_db->Exec("commit transaction;");
    } else {
      Rollback();
    }
  }
  if (options.checkLimits && m_db->GetChanges() != 0) m_limitsCheck.Start(kCheckAfterChanges);
  return result;
}

// A transaction that stayed open would fail the next one, and that counts as damage of the file.
void SqliteDataDb::Rollback() {
  try {
    if (!m_journal) {
      QON_TRACE(m_tracer, 500) << "Rollback is disabled";
      // Without a journal the changes made so far are committed, not undone. Some errors make
      // SQLite end the transaction by itself, and ending it again would fail, so its state is
      // asked first.
      if (m_db->IsInTransaction()) m_db->Exec("commit transaction;");
      return;
    }
  } catch (const SqliteError&) {
    // What cannot be kept is undone.
  }
  try {
    if (m_db->IsInTransaction()) m_db->Exec("rollback transaction;");
  } catch (...) {
    // Nothing is thrown on: Rollback also runs while another error is being handled, and that one
    // has to reach the caller.
    qon::ManageException(m_tracer.Get(), 300, "Failed to rollback transaction");
  }
}

result_t SqliteDataDb::GetRecordsCount(std::uint64_t& count) {
  count = 0;
  const auto read = [&](SqliteDb& db) {
    count = CountRecords(db);
    return qon::sOk;
  };
  return RunTransaction(read, {});
}

result_t SqliteDataDb::FitInLimits() {
  std::scoped_lock lock(m_lock);
  try {
    std::uint64_t records = 0;
    // A successful count also means that m_db is open, which Trim relies on.
    const result_t counted = qon::TraceFailedResult(
        m_tracer.Get(), kSource, 183, "GetRecordsCount(dbRecords)", GetRecordsCount(records));
    if (!qon::QON_SUCCEEDED(counted)) return counted;
    try {
      Trim(records);
    } catch (const SqliteError& error) {
      // RunTransaction repairs what fails inside it. This is for the statements that Trim runs on
      // the connection directly.
      if (!m_damage.IsDamage(error)) throw;
      QON_TRACE(m_tracer, 300) << "Cannot vacuum db for objects cache, trying to repair: "
                               << error.what();
      qon::Check(Repair(), kSource, 233);
    }
    m_limitsCheck.Start(kCheckInterval);
    return qon::sOk;
  } catch (...) {
    return qon::ManageException(m_tracer.Get(), 300, "Cannot vacuum db for objects cache");
  }
}

void SqliteDataDb::Trim(std::uint64_t records) {
  const std::optional<std::uint32_t> surplus = CountSurplus(records);
  std::optional<std::uint64_t> oldest;
  if (m_limits.days) oldest = m_ages.DaysAgo(*m_db, *m_limits.days);
  QON_TRACE(m_tracer, 700) << "FitInLimits: daylimit: " << oldest.value_or(~std::uint64_t{0})
                           << ", recordsLimit: " << surplus.value_or(~std::uint32_t{0});
  const auto remove = [&](SqliteDb& db) {
    DeleteByLimits(db, surplus, oldest);
    return qon::sOk;
  };
  // Runs even with nothing to delete, because an override may have more to do: SqliteCacheDb
  // corrects the times of its records there.
  RunTransaction(remove, {});
  // Deleting has filled the log.
  sqlite_wrappers::EmptyLog(*m_db);
}

// The larger of the two surpluses counts, raised to at least one batch. With 1,000,001 records and
// a limit of 1,000,000 the surplus of 1 becomes 10,000. No surplus gives no number at all.
std::optional<std::uint32_t> SqliteDataDb::CountSurplus(std::uint64_t records) {
  std::uint64_t surplus = CountTooLarge(records);
  if (m_limits.records && records > *m_limits.records) {
    surplus = std::max(surplus, records - *m_limits.records);
  }
  if (surplus == 0) return std::nullopt;
  return std::min<std::uint64_t>(std::max(surplus, EvictionBatch(records)),
                                 std::numeric_limits<std::uint32_t>::max());
}

// Estimates the number by the average size, rounded up. With a limit of 1,048,576 bytes and 5
// records that use 1,548,576, the average is 309,715 and the excess 500,000, so 2 are too many.
std::uint64_t SqliteDataDb::CountTooLarge(std::uint64_t records) {
  if (!m_limits.megabytes || records == 0) return 0;
  const std::uint64_t limit = std::uint64_t{*m_limits.megabytes} << 20;
  // The used size counts, not that of the file: a file that keeps its freed pages would look too
  // large after each removal and lose more every time.
  const std::uint64_t size = sqlite_wrappers::GetUsedSize(*m_db);
  if (size <= limit) return 0;
  const std::uint64_t average = std::max<std::uint64_t>(size / records, 1);
  // The newest stays, however large it is.
  return std::min((size - limit + average - 1) / average, records - 1);
}

}  // namespace bl
