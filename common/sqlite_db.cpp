#include "common/sqlite_db.h"

#include <sqlite3.h>

#include <algorithm>
#include <filesystem>
#include <limits>

#include "common/put_in_place.h"
#include "platform/windows/path.h"
#include "qon/trace.h"
#include "qon/utf.h"

namespace bl::sqlite_wrappers {
namespace {

// Enough for every table that takes rows at the same time.
constexpr std::size_t kIdleStatements = 128;

// SQLite would count its memory under a lock of the whole process at each allocation, though nobody
// asks. It has to be told before its first use.
[[maybe_unused]] const int kMemoryStatusOff = sqlite3_config(SQLITE_CONFIG_MEMSTATUS, 0);

struct FreeText {
  void operator()(char* text) const { sqlite3_free(text); }
};
using SqliteText = std::unique_ptr<char, FreeText>;

// SQLite tells no link that is the file from one among its folders, and a drive may be one.
std::string WithoutLinksAbove(const std::string& file) {
  const std::filesystem::path path(file);
  std::error_code error;
  const auto folder = std::filesystem::canonical(path.parent_path(), error);
  return error ? file : (folder / path.filename()).string();
}

std::string FindNativeFile(const std::u16string& path) {
  const std::string file = WithoutLinksAbove(windows::NativePath(path));
  // SQLite takes an empty name for a database in memory.
  if (file.empty()) throw SqliteError(sqlite3_errstr(SQLITE_CANTOPEN), SQLITE_CANTOPEN);
  return file;
}

}  // namespace

void FinalizeStatement::operator()(sqlite3_stmt* statement) const { sqlite3_finalize(statement); }

SqliteDb::SqliteDb(const std::u16string& path, qon::objptr_t<qon::ITracer> tracer, OpenMode mode)
    : m_tracer(std::move(tracer)), m_use{.path = path} {
  QON_TRACE(m_tracer, 700) << "SqliteDb created: " << path;
  const std::string file = FindNativeFile(path);
  // Locks of SQLite's own would only repeat the order that the owner keeps. A link in the place of
  // the file leads to one that is somebody else's.
  const bool onlyReads = mode == OpenMode::kOnlyRead;
  const int flags = SQLITE_OPEN_NOMUTEX | SQLITE_OPEN_NOFOLLOW |
                    (onlyReads ? SQLITE_OPEN_READONLY : SQLITE_OPEN_READWRITE) |
                    (mode == OpenMode::kCreate ? SQLITE_OPEN_CREATE : 0);
  int result = sqlite3_open_v2(file.c_str(), &m_handle, flags, GetVfsName());
  // SQLite is content with reading, and would leave files beside this one that stay read-only.
  if (!result && !onlyReads && sqlite3_db_readonly(m_handle, "main") == 1) result = SQLITE_READONLY;
  if (result) {
    sqlite3_close(m_handle);
    throw SqliteError(sqlite3_errstr(result), result);
  }
  SetFileUse(m_handle, m_use);
  if (m_tracer) {
    const auto trace = [](unsigned, void* db, void* statement, void* text) {
      static_cast<SqliteDb*>(db)->Trace(static_cast<sqlite3_stmt*>(statement),
                                        static_cast<const char*>(text));
      return 0;
    };
    sqlite3_trace_v2(m_handle, SQLITE_TRACE_STMT, trace, this);
  }
  sqlite3_extended_result_codes(m_handle, 1);
  QON_TRACE(m_tracer, 700) << "SqliteDb constructed: " << static_cast<const void*>(m_handle);
}

SqliteDb::~SqliteDb() {
  QON_TRACE(m_tracer, 700) << "SqliteDb destructing: " << static_cast<const void*>(m_handle);
  Close();
  QON_TRACE(m_tracer, 700) << "SqliteDb destructed: " << static_cast<const void*>(m_handle);
}

void SqliteDb::Close() {
  m_idle.clear();
  sqlite3_close_v2(std::exchange(m_handle, nullptr));
}

// SQLite reports what a trigger runs as comments. The values are put into the text only when
// somebody reads it: that costs more than the statement itself.
void SqliteDb::Trace(sqlite3_stmt* statement, std::string_view text) const {
  if (text.starts_with("--")) return;
  QON_TRACE(m_tracer, 700) << "sqlite query processed: '"
                           << SqliteText(sqlite3_expanded_sql(statement)).get() << "'";
}

// SQLite takes a file for no database whose head names a later format. When this concerns only the
// writing, it says "read-only" instead, as for a missing right; but nothing will change that.
void SqliteDb::Throw(int code, const char* message) {
  const int failedRead = TakeFailedRead();
  if ((code & 0xFF) == SQLITE_READONLY && HasLaterFormat()) code = SQLITE_NOTADB;
  if ((code & 0xFF) == SQLITE_CORRUPT && failedRead) code = failedRead;
  throw SqliteError(message ? message : GetErrorMessage(), code);
}

// Reads in SQLite's way: closing a file of one's own would end all its locks in this process.
bool SqliteDb::HasLaterFormat() const {
  constexpr sqlite3_int64 kWriteVersion = 18;
  sqlite3_file* file = nullptr;
  sqlite3_file_control(m_handle, "main", SQLITE_FCNTL_FILE_POINTER, &file);
  std::uint8_t version = 0;
  return file && file->pMethods &&
         file->pMethods->xRead(file, &version, 1, kWriteVersion) == SQLITE_OK && version > 2;
}

bool SqliteDb::IsInTransaction() const {
  if (!m_handle) throw std::logic_error("database already closed");
  return !sqlite3_get_autocommit(m_handle);
}

bool SqliteDb::IsFileGone() const {
  int isGone = 0;
  sqlite3_file_control(m_handle, "main", SQLITE_FCNTL_HAS_MOVED, &isGone);
  return isGone != 0;
}

// SQLite doesn't tell. The log of this connection may only have the size of the one that is there.
bool SqliteDb::IsLogGone() const {
  sqlite3_file* log = nullptr;
  sqlite3_file_control(m_handle, "main", SQLITE_FCNTL_JOURNAL_POINTER, &log);
  sqlite3_int64 size = 0;
  if (!log || !log->pMethods || log->pMethods->xFileSize(log, &size) != SQLITE_OK) return false;
  std::error_code error;
  const char* const path = sqlite3_filename_wal(sqlite3_db_filename(m_handle, "main"));
  const auto found = std::filesystem::file_size(path, error);
  return error || found != static_cast<std::uintmax_t>(size);
}

void SqliteDb::WaitForLocks(std::uint32_t milliseconds) {
  sqlite3_busy_timeout(m_handle, static_cast<int>(milliseconds));
}

void SqliteDb::KeepLog() {
  int keepsLog = 1;
  sqlite3_file_control(m_handle, "main", SQLITE_FCNTL_PERSIST_WAL, &keepsLog);
}

void SqliteDb::LimitSteps(int most) {
  sqlite3_progress_handler(
      m_handle, most, [](void*) { return 1; }, nullptr);
  sqlite3_db_config(m_handle, SQLITE_DBCONFIG_ENABLE_VIEW, most == 0, nullptr);
}

void SqliteDb::CopyTo(const std::u16string& path) {
  Prepare("VACUUM INTO ?;").Bind(FindNativeFile(path)).StepDone();
  // SQLite doesn't wait for the disk there.
  if (!FlushFile(path)) throw SqliteError("a copy can't be flushed", SQLITE_IOERR_FSYNC);
}

void SqliteDb::Empty() {
  KeepLog();
  try {
    // SQLite has to know that the file has a write-ahead log: readers may stay then. It needs no
    // schema for that, which may be what is damaged.
    Prepare("PRAGMA schema_version;").Step();
  } catch (const SqliteError&) {
    // It is damaged at its head.
  }
  WaitForLocks(100);
  sqlite3_db_config(m_handle, SQLITE_DBCONFIG_RESET_DATABASE, 1, nullptr);
  // Without the setting a file with a damaged head would lose it.
  Exec("PRAGMA auto_vacuum = INCREMENTAL; VACUUM;");
  sqlite3_db_config(m_handle, SQLITE_DBCONFIG_RESET_DATABASE, 0, nullptr);
  WaitForLocks(0);
}

const char* SqliteDb::GetErrorMessage() const {
  if (!m_handle) throw std::logic_error("database already closed");
  return sqlite3_errmsg(m_handle);
}

void SqliteDb::Exec(const std::string& sql) {
  if (!m_handle) throw std::logic_error("database already closed");
  char* message = nullptr;
  const int result = sqlite3_exec(m_handle, sql.c_str(), nullptr, nullptr, &message);
  const SqliteText owner(message);
  if (result != SQLITE_OK) Throw(result, message ? message : sqlite3_errstr(result));
}

Statement SqliteDb::Prepare(const std::string& sql) {
  if (!m_handle) throw std::logic_error("already closed");
  CompiledStatements statement;
  const auto hasText = [&](const CompiledStatement& idle) { return idle.text == sql; };
  const auto found = std::find_if(m_idle.begin(), m_idle.end(), hasText);
  if (found != m_idle.end()) {
    statement.splice(statement.end(), m_idle, found);
  } else {
    statement.push_back({sql, nullptr});
    sqlite3_stmt* handle = nullptr;
    const int result =
        sqlite3_prepare_v3(m_handle, sql.c_str(), -1, SQLITE_PREPARE_PERSISTENT, &handle, nullptr);
    if (result != SQLITE_OK) Throw(result);
    statement.front().handle.reset(handle);
    statement.front().parameters = sqlite3_bind_parameter_count(handle);
  }
  return Statement(*this, std::move(statement));
}

// Only statements with parameters come again. A pragma must not be kept in any case: it does its
// work while it is compiled.
void SqliteDb::Keep(CompiledStatements& statement, bool holdsCopies) {
  if (!m_handle || statement.front().parameters == 0) return;
  sqlite3_stmt* const handle = statement.front().handle.get();
  sqlite3_reset(handle);
  if (holdsCopies) sqlite3_clear_bindings(handle);
  m_idle.splice(m_idle.begin(), statement);
  if (m_idle.size() > kIdleStatements) m_idle.pop_back();
}

std::int32_t SqliteDb::GetChanges() const {
  if (!m_handle) throw std::logic_error("already closed");
  return sqlite3_changes(m_handle);
}

std::int64_t SqliteDb::GetLastInsertRowId() const {
  if (!m_handle) throw std::logic_error("database already closed");
  return sqlite3_last_insert_rowid(m_handle);
}

Statement& Statement::Check(int result) {
  if (result != SQLITE_OK) m_db.Throw(result);
  return *this;
}

// The last use may have left its values.
void Statement::BindRest() {
  while (m_nextIndex <= m_compiled.front().parameters) BindNull();
}

Statement& Statement::BindNull() { return Check(sqlite3_bind_null(m_stmt, m_nextIndex++)); }

Statement& Statement::Bind(std::int32_t value) {
  return Check(sqlite3_bind_int(m_stmt, m_nextIndex++, value));
}

Statement& Statement::Bind(std::int64_t value) {
  return Check(sqlite3_bind_int64(m_stmt, m_nextIndex++, value));
}

Statement& Statement::Bind(std::uint64_t value) {
  if (value > std::numeric_limits<std::int64_t>::max()) throw std::logic_error("int64 overflow");
  return Bind(static_cast<std::int64_t>(value));
}

// SQLite's own conversion drops a leading byte order mark and damages what follows half a
// character, so that a stored text would not be found again.
Statement& Statement::Bind(std::u16string_view text) {
  return Bind(std::string_view(qon::ToUtf8(text)));
}

// SQLite takes a null pointer for NULL, so an empty value needs an address.
Statement& Statement::Bind(std::string_view utf8) {
  m_holdsCopies = true;
  return Check(sqlite3_bind_text64(m_stmt, m_nextIndex++, utf8.data() ? utf8.data() : "",
                                   utf8.size(), SQLITE_TRANSIENT, SQLITE_UTF8));
}

Statement& Statement::BindInPlace(std::string_view utf8) {
  return Check(sqlite3_bind_text64(m_stmt, m_nextIndex++, utf8.data(), utf8.size(), SQLITE_STATIC,
                                   SQLITE_UTF8));
}

Statement& Statement::Bind(std::span<const std::uint8_t> blob) {
  m_holdsCopies = true;
  const void* const data = blob.data() ? static_cast<const void*>(blob.data()) : "";
  return Check(sqlite3_bind_blob64(m_stmt, m_nextIndex++, data, blob.size(), SQLITE_TRANSIENT));
}

Statement& Statement::Step() {
  BindRest();
  const int result = sqlite3_step(m_stmt);
  if (result != SQLITE_ROW && result != SQLITE_DONE) m_db.Throw(result);
  m_stepResult = result;
  return *this;
}

void Statement::StepDone() {
  BindRest();
  const int result = sqlite3_step(m_stmt);
  if (result != SQLITE_DONE) m_db.Throw(result);
}

bool Statement::HasRow() const { return m_stepResult == SQLITE_ROW; }

std::int64_t Statement::GetInt64(int column) const { return sqlite3_column_int64(m_stmt, column); }

std::u16string Statement::GetColumnText16(int column) const {
  const auto* text = static_cast<const char16_t*>(sqlite3_column_text16(m_stmt, column));
  return text ? text : u"";
}

qon::Blob Statement::GetBlob(int column) const {
  const auto* data = static_cast<const std::uint8_t*>(sqlite3_column_blob(m_stmt, column));
  return qon::Blob(data, data + sqlite3_column_bytes(m_stmt, column));
}

Savepoint::Savepoint(SqliteDb& db) : m_db(db), m_isInside(db.IsInTransaction()) {
  m_db.Exec("savepoint work;");
}

// Releasing the outermost savepoint would be a commit, which can fail in its turn.
Savepoint::~Savepoint() {
  if (m_released) return;
  try {
    m_db.Exec(m_isInside ? "rollback to work; release work;" : "rollback;");
  } catch (const std::exception&) {
    // Some errors end the whole transaction; there is nothing left to undo then.
  }
}

}  // namespace bl::sqlite_wrappers
