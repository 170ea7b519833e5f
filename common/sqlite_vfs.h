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

// The index of a log is memory that all connections share: what somebody writes there ends the
// process. So others may only read the one that this makes. Any other one is replaced before a
// connection uses it, as soon as nobody else does; until then the database can't be opened.
bool MakeLogIndex(const std::u16string& database);

// For a database that users read with their own programs: these would do, with the rights of their
// user, what a journal says that somebody else has put there. So an empty one stands in its place.
void CloseJournal(const std::u16string& database);

}  // namespace bl::sqlite_wrappers
