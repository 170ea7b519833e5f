// One file of records that may be lost, but never costs more than itself. A damaged file is
// replaced by an empty one, and what was asked for is tried once more there. From time to time the
// oldest records are removed, so that the file keeps its limits.
//
// All use of the connection happens under one lock: callers and the checks of the limits take
// turns.
#pragma once

#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "common/sqlite_file.h"
#include "common/table_schema.h"
#include "wud_platform/bl/delayed_call.h"

namespace bl {

struct SqliteDataDbLimits {
  std::optional<std::uint32_t> megabytes;
  std::optional<std::uint32_t> days;
  std::optional<std::uint64_t> records;
};

class SqliteDataDb {
 public:
  // With a journal, a write that fails half way leaves nothing behind; without, what came before.
  SqliteDataDb(qon::IServiceLocator* locator, std::u16string path, SqliteDataDbLimits limits,
               bool journal);
  virtual ~SqliteDataDb() = default;
  SqliteDataDb(const SqliteDataDb&) = delete;

  // Opens or creates the file. As long as there is none, the other operations try that again and
  // answer "not initialized".
  qon::result_t Initialize();
  qon::result_t GetRecordsCount(std::uint64_t& count);
  qon::result_t FitInLimits();

 protected:
  using SqliteDb = sqlite_wrappers::SqliteDb;
  // A negative result undoes what it did. It must not begin a transaction of its own.
  using Action = std::function<qon::result_t(SqliteDb& db)>;
  struct RunOptions {
    bool inTransaction = true;
    bool checkLimits = false;  // soon, if rows changed
    bool retry = true;         // in a new file, if this one is damaged
  };

  qon::result_t RunTransaction(const Action& action, RunOptions options);
  // By the time that the age limit goes by.
  bool IsClockRight(SqliteDb& db) { return m_ages.IsClockRight(db); }
  // The checks call the operations below, so the last class calls this in its destructor.
  void StopLimitsChecks() { m_limitsCheck.Stop(); }

 private:
  virtual void CreateTables(SqliteDb& db) = 0;
  virtual void DeleteByLimits(SqliteDb& db, std::optional<std::uint32_t> count,
                              std::optional<std::uint64_t> threshold) = 0;
  virtual std::uint64_t CountRecords(SqliteDb& db) = 0;

  qon::result_t OpenOrCreate();
  bool Reopen();
  qon::result_t PrepareFolder() const;
  void LeaveSharedFiles() const;
  void OpenExisting();
  void OpenConnection();
  void ApplyPragmas(SqliteDb& db) const;
  void KeepAges(SqliteDb& db);
  void TryCreateTables();
  bool Repair();
  bool RemoveDatabaseFiles() const;

  qon::result_t RunOnce(const Action& action, const RunOptions& options);
  void Rollback();

  void Trim(std::uint64_t records);
  std::optional<std::uint32_t> CountSurplus(std::uint64_t records);
  std::uint64_t CountTooLarge(std::uint64_t records);

  const std::u16string m_path;
  const SqliteDataDbLimits m_limits;
  const bool m_journal;
  const qon::objptr_t<qon::ITracer> m_tracer;

  std::recursive_mutex m_lock;  // guards the connection, and is held while it works
  std::unique_ptr<SqliteDb> m_db;
  sqlite_wrappers::DatabaseAges m_ages;
  sqlite_wrappers::DamageJudge m_damage;

  DelayedCall m_limitsCheck;
};

// The records of one table.
template <class Record>
class SqliteRecordsDb : public SqliteDataDb {
 public:
  using Schema = sqlite_wrappers::TableSchema<Record>;
  using InsertConflict = sqlite_wrappers::InsertConflict;

  SqliteRecordsDb(qon::IServiceLocator* locator, std::u16string path, SqliteDataDbLimits limits,
                  bool journal, Schema schema)
      : SqliteDataDb(locator, std::move(path), limits, journal), m_schema(std::move(schema)) {}

  bool Set(const Record& record, InsertConflict conflict) {
    return SetMany(std::span(&record, 1), conflict);
  }
  bool SetMany(std::span<const Record> records, InsertConflict conflict) {
    const auto insert = [&](SqliteDb& db) {
      for (const Record& record : records) {
        m_schema.InsertRecord(db, record, conflict);
        if (db.GetChanges() <= 0) return qon::eAlreadyExists;
      }
      return qon::sOk;
    };
    return qon::QON_SUCCEEDED(RunTransaction(insert, {.checkLimits = true}));
  }

  template <class Key>
  std::vector<Record> Get(const Key& key) {
    std::vector<Record> records;
    const auto select = [&](SqliteDb& db) {
      records = m_schema.SelectByKey(db, key);
      return qon::sOk;
    };
    RunTransaction(select, {.inTransaction = false});
    return records;
  }

  template <class Key>
  bool Delete(const Key& key) {
    const auto remove = [&](SqliteDb& db) {
      m_schema.DeleteByKey(db, key);
      return db.GetChanges() > 0 ? qon::sOk : qon::eNotFound;
    };
    return qon::QON_SUCCEEDED(RunTransaction(remove, {}));
  }

 protected:
  void DeleteByLimits(SqliteDb& db, std::optional<std::uint32_t> count,
                      std::optional<std::uint64_t> threshold) override {
    m_schema.DeleteByLimits(db, count, threshold);
  }

 private:
  void CreateTables(SqliteDb& db) override { m_schema.CreateTables(db); }
  std::uint64_t CountRecords(SqliteDb& db) override { return m_schema.CountRows(db); }

  const Schema m_schema;
};

}  // namespace bl
