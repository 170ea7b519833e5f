#include "wud_platform/common/sqlite_file.h"

#include <sqlite3.h>

#include <algorithm>

#include "qon/datetime.h"
#include "qon/filesystem.h"

namespace bl::sqlite_wrappers {

bool IsDamage(const SqliteError& error) {
  switch (error.Code()) {
    case SQLITE_IOERR_READ:
    case SQLITE_IOERR_SHORT_READ:
    case SQLITE_IOERR_DATA:
    case SQLITE_IOERR_CORRUPTFS:
      return true;
  }
  switch (error.PrimaryCode()) {
    case SQLITE_ERROR:
    case SQLITE_CORRUPT:
    case SQLITE_NOTADB:
      return true;
  }
  return false;
}

std::uint64_t GetDatabaseSize(const std::u16string& path) {
  std::uint64_t total = 0;
  for (const char16_t* side : {u"", u"-wal", u"-shm"}) {
    std::uint64_t size = 0;
    if (qon::QON_SUCCEEDED(qon::filesystem::GetFileSize(path + side, size))) total += size;
  }
  return total;
}

void EmptyLog(SqliteDb& db) {
  try {
    db.Prepare("PRAGMA wal_checkpoint(TRUNCATE);").Step();
  } catch (const SqliteError&) {
    // The rows are as safe where they are.
  }
}

std::uint64_t DaysAgo(std::uint32_t days) {
  constexpr qon::FileTime kDay = 864'000'000'000;
  const qon::FileTime now = qon::GetCurrentUtcTime();
  return now - std::min(now, days * kDay);
}

qon::result_t RemoveDatabase(const std::u16string& path) {
  const qon::result_t removed = qon::filesystem::DeleteFile(path);
  if (!qon::QON_SUCCEEDED(removed) && removed != qon::eFileNotFound) return removed;
  qon::filesystem::DeleteFile(path + u"-shm");
  qon::filesystem::DeleteFile(path + u"-wal");
  return qon::sOk;
}

}  // namespace bl::sqlite_wrappers
