// How the product's connections reach their files. Users may add files beside a database, and
// SQLite would do with the service's rights what it finds there. So it finds only what is the
// service's own.
#pragma once

#include <functional>
#include <string>

struct sqlite3;

namespace bl::sqlite_wrappers {

// What a connection and its files know of each other.
struct FileUse {
  std::u16string path;
  std::function<bool()> isOver;  // no more is read then
  int failedRead = 0;            // the code of the last read that has failed
};

// The name by which SQLite takes these files.
const char* GetVfsName();
// For a connection that was just opened so. `use` has to outlive it.
void SetFileUse(sqlite3* db, FileUse& use);

}  // namespace bl::sqlite_wrappers
