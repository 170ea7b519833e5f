// A database as files: what an error says of them, and the two that SQLite keeps beside the first.
#pragma once

#include <cstdint>
#include <string>

#include "common/age_clock.h"
#include "common/sqlite_db.h"

namespace bl::sqlite_wrappers {

// Whether the content is at fault, and not a lock, a full disk, a missing right or the like, which
// pass and cost nobody their data.
bool IsDamage(const SqliteError& error);

// Also takes a file for damaged that can't be read for good. The disk or another program may keep
// it from being read for a while.
class DamageJudge {
 public:
  // A failed read counts when all has failed for ten minutes.
  bool IsDamage(const SqliteError& error);
  void OnSuccess() { m_unreadableSince.reset(); }

 private:
  std::optional<std::uint64_t> m_unreadableSince;  // tick
};

// With its write-ahead log and its index; what is not there counts nothing.
std::uint64_t GetDatabaseSize(const std::u16string& path);
// Of the pages in use, wherever they are. Files of very old versions keep all others for ever.
std::uint64_t GetUsedSize(SqliteDb& db);

// Writes what the log holds into the database. The log is as large as the largest change, and
// counts as part of the size until then.
void EmptyLog(SqliteDb& db);

// The time by which the age limits of a database go. The file keeps it for the next run, in a place
// that SQLite leaves to the application.
class DatabaseAges {
 public:
  // The file time before which rows are too old.
  std::uint64_t DaysAgo(SqliteDb& db, std::uint32_t days);
  // Whether the machine's clock is within a day of that time, and may be trusted.
  bool IsClockRight(SqliteDb& db);
  // Also as soon as the file is open: nothing else tells a later run that the clock was set ahead.
  void Keep(SqliteDb& db);

 private:
  std::optional<AgeClock> m_clock;
};

// With its index. Only for a database that is gone: without its log it may lack what was committed.
void DeleteLog(const std::u16string& path);

// Removes all that a damaged database holds. The file stays, as an empty one: whoever reads along
// would delete the log of a new file together with that of a deleted one. "Locked" while others
// keep it. A missing database is no failure.
qon::result_t RemoveDatabase(const std::u16string& path);

}  // namespace bl::sqlite_wrappers
