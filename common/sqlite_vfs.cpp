#include "common/sqlite_vfs.h"

#include <sqlite3.h>

#include <string_view>

#include "common/system_owned.h"
#include "platform/windows/file.h"
#include "platform/windows/file_security.h"
#include "qon/exception.h"

namespace bl::sqlite_wrappers {
namespace {

sqlite3_vfs* Disk() {
  static sqlite3_vfs* const disk = sqlite3_vfs_find(nullptr);
  return disk;
}

// Lies behind what SQLite keeps of an open file.
struct Addition {
  sqlite3_io_methods methods;  // SQLite's, other than those below
  const sqlite3_io_methods* disk;
  FileUse* use;
};

Addition& AdditionTo(sqlite3_file* file) {
  return *reinterpret_cast<Addition*>(reinterpret_cast<char*>(file) + Disk()->szOsFile);
}

// Whether nobody else can write to the file, and it has no second name by which it is another's.
// Looking needs no right to read: closing a file that was open for reading ends all locks in it.
bool IsOnlyOurs(const std::u16string& path) {
  constexpr std::uint32_t kShareAll =
      windows::FILE_SHARE_READ | windows::FILE_SHARE_WRITE | windows::FILE_SHARE_DELETE;
  windows::File file;
  windows::FileData data;
  windows::Sid owner;
  return OpenItself(path, windows::READ_CONTROL, kShareAll, file) && file.GetData(data) &&
         data.links == 1 && windows::GetFileOwner(file, owner) && IsOfSystem(owner) &&
         !IsOpenToOthers(file);
}

int Read(sqlite3_file* file, void* buffer, int size, sqlite3_int64 offset) {
  const Addition& own = AdditionTo(file);
  const bool isOver = own.use && own.use->isOver && own.use->isOver();
  const int result = isOver ? SQLITE_IOERR_BLOCKED : own.disk->xRead(file, buffer, size, offset);
  const bool hasFailed = result != SQLITE_OK && result != SQLITE_IOERR_SHORT_READ;
  if (hasFailed && own.use) own.use->failedRead = result;
  return result;
}

// Who may not change a database must not do so by a log that he puts beside it, nor lead the
// service to another file. Where others read along, whoever opens the file has seen to that.
void RemoveForeignLog(sqlite3_file* database) {
  const Addition& own = AdditionTo(database);
  const std::u16string log = own.use->path + u"-wal";
  int lock = 0;
  own.disk->xFileControl(database, SQLITE_FCNTL_LOCKSTATE, &lock);
  if (lock == SQLITE_LOCK_EXCLUSIVE && !IsOnlyOurs(log)) RemoveEntry(log);
}

// Only a file that is new has a journal, until it gets its write-ahead log. Nobody else finds it.
int Open(sqlite3_vfs*, const char* name, sqlite3_file* file, int flags, int* outFlags) {
  if (flags & SQLITE_OPEN_MAIN_JOURNAL) {
    name = nullptr;
    flags ^= SQLITE_OPEN_MAIN_JOURNAL | SQLITE_OPEN_TEMP_JOURNAL | SQLITE_OPEN_DELETEONCLOSE;
  }
  sqlite3_file* const database =
      flags & SQLITE_OPEN_WAL ? sqlite3_database_file_object(name) : nullptr;
  FileUse* const use = database ? AdditionTo(database).use : nullptr;
  // SQLite knows no exceptions: one would leave its locks behind. There may be no memory.
  const auto removeLog = [database] { RemoveForeignLog(database); };
  if (use && !qon::QON_SUCCEEDED(qon::Guard(nullptr, removeLog))) {
    file->pMethods = nullptr;
    return SQLITE_NOMEM;
  }
  const int result = Disk()->xOpen(Disk(), name, file, flags, outFlags);
  if (file->pMethods && flags & (SQLITE_OPEN_MAIN_DB | SQLITE_OPEN_WAL)) {
    Addition& own = AdditionTo(file);
    own = {*file->pMethods, file->pMethods, use};
    own.methods.xRead = &Read;
    file->pMethods = &own.methods;
  }
  return result;
}

bool IsJournal(std::string_view name) { return name.ends_with("-journal"); }

int Delete(sqlite3_vfs*, const char* name, int syncsFolder) {
  return IsJournal(name) ? SQLITE_OK : Disk()->xDelete(Disk(), name, syncsFolder);
}

int Access(sqlite3_vfs*, const char* name, int flags, int* isThere) {
  *isThere = 0;
  return IsJournal(name) ? SQLITE_OK : Disk()->xAccess(Disk(), name, flags, isThere);
}

// SQLite stays loaded when the module goes, and several modules may be loaded at once.
class Registration {
 public:
  Registration() : m_name("product " + std::to_string(reinterpret_cast<std::uintptr_t>(this))) {
    m_vfs.zName = m_name.c_str();
    m_vfs.szOsFile += sizeof(Addition);
    m_vfs.xOpen = &Open;
    m_vfs.xDelete = &Delete;
    m_vfs.xAccess = &Access;
    sqlite3_vfs_register(&m_vfs, /*makeDflt=*/0);
  }
  ~Registration() { sqlite3_vfs_unregister(&m_vfs); }
  Registration(const Registration&) = delete;

  const char* Name() const { return m_vfs.zName; }

 private:
  const std::string m_name;
  sqlite3_vfs m_vfs = *Disk();
};

}  // namespace

const char* GetVfsName() {
  static const Registration registration;
  return registration.Name();
}

void SetFileUse(sqlite3* db, FileUse& use) {
  sqlite3_file* file = nullptr;
  sqlite3_file_control(db, "main", SQLITE_FCNTL_FILE_POINTER, &file);
  AdditionTo(file).use = &use;
}

}  // namespace bl::sqlite_wrappers
