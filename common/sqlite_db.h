// SQLite behind exceptions: one connection, its statements, and a trace line for each text it runs.
// A connection and its statements belong to one thread at a time; their owner keeps the order.
//
//   db.Prepare("insert into Data values (?,?);").Bind(key).Bind(value).StepDone();
//
//   Statement rows = db.Prepare("select value from Data where key=?;");
//   rows.Bind(key);
//   while (rows.Step().HasRow()) use(rows.GetInt64(0));
#pragma once

#include <cstdint>
#include <functional>
#include <list>
#include <memory>
#include <optional>
#include <span>
#include <stdexcept>
#include <string>
#include <string_view>
#include <utility>

#include "common/sqlite_vfs.h"
#include "platform/qon/tracer.h"
#include "qon/object.h"
#include "qon/variant.h"

struct sqlite3;
struct sqlite3_stmt;

namespace bl::sqlite_wrappers {

// Every failure that SQLite reports. A call on a closed connection is a std::logic_error instead.
class SqliteError : public std::runtime_error {
 public:
  SqliteError(const char* message, int code)
      : std::runtime_error(std::string("sqlite error: ") + message), m_code(code) {}

  int Code() const { return m_code; }  // extended
  int PrimaryCode() const { return m_code & 0xFF; }

 private:
  int m_code;
};

struct FinalizeStatement {
  void operator()(sqlite3_stmt* statement) const;
};
struct CompiledStatement {
  std::string text;
  std::unique_ptr<sqlite3_stmt, FinalizeStatement> handle;
  int parameters = 0;
};
// Moving a statement from one list to another takes no memory.
using CompiledStatements = std::list<CompiledStatement>;

class Statement;

enum class OpenMode { kCreate, kExisting, kOnlyRead };

class SqliteDb {
 public:
  // A file that another connection has locked is an error like any other.
  SqliteDb(const std::u16string& path, qon::objptr_t<qon::ITracer> tracer,
           OpenMode mode = OpenMode::kCreate);
  ~SqliteDb();
  SqliteDb(const SqliteDb&) = delete;
  SqliteDb& operator=(const SqliteDb&) = delete;

  // Runs every statement of the text.
  void Exec(const std::string& sql);
  // Compiles the first statement of the text, or takes it compiled from an earlier use.
  Statement Prepare(const std::string& sql);

  std::int32_t GetChanges() const;
  std::int64_t GetLastInsertRowId() const;
  const char* GetErrorMessage() const;

  bool IsInTransaction() const;

  // Nothing is read from the file any more once `isOver` says so. That is no damage.
  void StopReadingWhen(std::function<bool()> isOver) { m_use.isOver = std::move(isOver); }
  // The code of a read that has failed since the last error or call; 0 for none. SQLite often takes
  // it for damage.
  int TakeFailedRead() { return std::exchange(m_use.failedRead, 0); }

  // Whether somebody has deleted the file or put another one in its place.
  bool IsFileGone() const;
  // The same of the write-ahead log. Others read the file without what it holds.
  bool IsLogGone() const;

  // Instead of failing at once.
  void WaitForLocks(std::uint32_t milliseconds);

  // Closing the file leaves the log and its index there. Whoever may only read needs them, and
  // can't make them.
  void KeepLog();

  // For a file that others could change. Its schema or a statement that needs more steps is one
  // that never ends, and counts as damage. So does the use of a view: compiling it takes no steps,
  // but may take for ever. 0 for no limit.
  void LimitSteps(int most);

  // Writes all that is committed into a new file.
  void CopyTo(const std::u16string& path);

  // Leaves an empty database, whatever the file holds, and waits a moment for others to let it go.
  // Their connections stay good, other than those to a file that is deleted.
  void Empty();

  // Statements have to be gone before.
  void Close();

 private:
  friend class Statement;

  void Keep(CompiledStatements& statement, bool holdsCopies);
  void Trace(sqlite3_stmt* statement, std::string_view text) const;
  bool HasLaterFormat() const;
  [[noreturn]] void Throw(int code, const char* message = nullptr);

  sqlite3* m_handle = nullptr;
  const qon::objptr_t<qon::ITracer> m_tracer;
  FileUse m_use;
  // Wait for their next use. The last ones that were used stand first, so that comparing texts
  // finds them sooner than a hash would.
  CompiledStatements m_idle;
};

// Parameters are bound in their order. A value that SQLite refuses uses up its place all the same.
class Statement {
 public:
  ~Statement() { m_db.Keep(m_compiled, m_holdsCopies); }
  Statement(const Statement&) = delete;
  Statement& operator=(const Statement&) = delete;

  Statement& BindNull();
  Statement& Bind(std::int32_t value);
  Statement& Bind(std::uint32_t value) { return Bind(static_cast<std::int64_t>(value)); }
  Statement& Bind(std::int64_t value);
  // Throws std::logic_error for a value that SQLite's signed integers do not hold.
  Statement& Bind(std::uint64_t value);
  Statement& Bind(qon::DateValue value) { return Bind(value.value); }
  Statement& Bind(std::u16string_view text);
  Statement& Bind(std::string_view utf8);
  // Copies nothing: the text has to stay until the statement is gone.
  Statement& BindInPlace(std::string_view utf8);
  Statement& Bind(std::span<const std::uint8_t> blob);
  template <class T>
  Statement& Bind(const std::optional<T>& value) {
    return value ? Bind(*value) : BindNull();
  }

  Statement& Step();
  // For a statement that gives no rows.
  void StepDone();
  bool HasRow() const;
  int StepResult() const { return m_stepResult; }

  // Columns of the present row, counted from 0.
  std::int64_t GetInt64(int column) const;
  std::u16string GetColumnText16(int column) const;  // up to the first zero character
  qon::Blob GetBlob(int column) const;

 private:
  friend class SqliteDb;
  Statement(SqliteDb& db, CompiledStatements compiled)
      : m_db(db), m_compiled(std::move(compiled)), m_stmt(m_compiled.front().handle.get()) {}

  Statement& Check(int result);
  void BindRest();

  SqliteDb& m_db;
  CompiledStatements m_compiled;  // one
  sqlite3_stmt* const m_stmt;
  int m_nextIndex = 1;
  bool m_holdsCopies = false;  // of values, in SQLite's memory
  int m_stepResult = 5;        // not stepped yet: neither a row nor the end
};

// Undoes what follows it unless it is released. Stands inside a transaction or in place of one.
class Savepoint {
 public:
  explicit Savepoint(SqliteDb& db);
  ~Savepoint();
  Savepoint(const Savepoint&) = delete;
  Savepoint& operator=(const Savepoint&) = delete;

  void Release() {
    m_db.Exec("release work;");
    m_released = true;
  }

 private:
  SqliteDb& m_db;
  const bool m_isInside;
  bool m_released = false;
};

inline void ReadColumn(const Statement& row, int column, std::int64_t& target) {
  target = row.GetInt64(column);
}
inline void ReadColumn(const Statement& row, int column, std::uint64_t& target) {
  target = static_cast<std::uint64_t>(row.GetInt64(column));
}
inline void ReadColumn(const Statement& row, int column, qon::Blob& target) {
  target = row.GetBlob(column);
}

}  // namespace bl::sqlite_wrappers
