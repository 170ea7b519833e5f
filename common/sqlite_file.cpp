/*
 * Judges SQLite errors, measures and removes database files, and keeps a clock inside the
 * database. DamageJudge remembers when reading began to fail; DatabaseAges starts its clock from
 * the hours in user_version and writes them back as they advance. Removal first empties the
 * database through SQLite and deletes files only when that fails for another reason than a lock.
 */
#include "common/sqlite_file.h"

#include <sqlite3.h>

#include <algorithm>

#include "platform/windows/clock.h"
#include "qon/datetime.h"
#include "qon/filesystem.h"

namespace bl::sqlite_wrappers {

bool IsDamage(const SqliteError& error) {
  // These come first because their primary code is that of any input or output error, which alone
  // is no damage.
  switch (error.Code()) {
    case SQLITE_IOERR_SHORT_READ:
    case SQLITE_IOERR_DATA:
      return true;
  }
  switch (error.PrimaryCode()) {
    case SQLITE_ERROR:
    case SQLITE_CORRUPT:
    case SQLITE_NOTADB:
    case SQLITE_INTERRUPT:  // see SqliteDb::LimitSteps
      return true;
  }
  return false;
}

bool DamageJudge::IsDamage(const SqliteError& error) {
  switch (error.Code()) {
    case SQLITE_IOERR:  // while it is opened
    case SQLITE_IOERR_READ:
    case SQLITE_IOERR_CORRUPTFS:
      break;
    default:
      return sqlite_wrappers::IsDamage(error);
  }
  const std::uint64_t now = windows::GetTickCount64();
  // The first failed read only sets the start and gives false; one that comes ten minutes later or
  // more counts as damage.
  if (!m_unreadableSince) m_unreadableSince = now;
  return now - *m_unreadableSince >= 10 * qon::in_milliseconds::kMinute;
}

std::uint64_t GetDatabaseSize(const std::u16string& path) {
  std::uint64_t total = 0;
  for (const char16_t* side : {u"", u"-wal", u"-shm"}) {
    std::uint64_t size = 0;
    // A file that is missing adds nothing.
    if (qon::QON_SUCCEEDED(qon::filesystem::GetFileSize(path + side, size))) total += size;
  }
  return total;
}

std::uint64_t GetUsedSize(SqliteDb& db) {
  const auto read = [&db](const char* pragma) {
    return static_cast<std::uint64_t>(db.Prepare(pragma).Step().GetInt64(0));
  };
  // Free pages take up room in the file but hold no data: 100 pages of 4096 bytes with 20 free
  // give 327680.
  return (read("PRAGMA page_count;") - read("PRAGMA freelist_count;")) * read("PRAGMA page_size;");
}

void EmptyLog(SqliteDb& db) {
  try {
    db.Prepare("PRAGMA wal_checkpoint(TRUNCATE);").Step();
  } catch (const SqliteError&) {
    // The rows are as safe where they are.
  }
}

std::uint64_t DatabaseAges::DaysAgo(SqliteDb& db, std::uint32_t days) {
  // Has to come first, as it creates m_clock.
  Keep(db);
  return m_clock->DaysAgo(days);
}

bool DatabaseAges::IsClockRight(SqliteDb& db) {
  using qon::in_file_time::kDay;
  Keep(db);
  // Putting both times in order lets one comparison find a clock that is off in either direction.
  const auto [earlier, later] = std::minmax({m_clock->Reached(), qon::GetCurrentUtcTime()});
  return later - earlier <= kDay;
}

// In hours, as the place holds 32 bits.
void DatabaseAges::Keep(SqliteDb& db) {
  using qon::in_file_time::kHour;
  const std::int64_t kept = db.Prepare("PRAGMA user_version;").Step().GetInt64(0);
  // The kept hours matter only on the first call; later ones go on with the clock in memory.
  if (!m_clock) m_clock.emplace(kept > 0 ? kept * kHour : 0);
  const auto reached = static_cast<std::int64_t>(m_clock->Reached() / kHour);
  if (reached != kept) db.Exec("PRAGMA user_version = " + std::to_string(reached) + ";");
}

void DeleteLog(const std::u16string& path) {
  qon::filesystem::DeleteFile(path + u"-shm");
  qon::filesystem::DeleteFile(path + u"-wal");
}

qon::result_t RemoveDatabase(const std::u16string& path) {
  try {
    // Opening must not create a missing file. The connection is closed before the handler runs, so
    // it doesn't stand in the way of the deletion below.
    SqliteDb(path, nullptr, OpenMode::kExisting).Empty();
    return qon::sOk;
  } catch (const SqliteError& error) {
    if (error.PrimaryCode() == SQLITE_BUSY) return qon::eLocked;
  }
  const qon::result_t removed = qon::filesystem::DeleteFile(path);
  // A missing main file may still have left its log behind. After any other failure the log stays,
  // since it may hold committed rows.
  if (!qon::QON_SUCCEEDED(removed) && removed != qon::eFileNotFound) return removed;
  DeleteLog(path);
  return qon::sOk;
}

}  // namespace bl::sqlite_wrappers
