// The file of the reports and the connection that writes to it. It is created, upgraded, kept small
// and, when SQLite finds it damaged, replaced by an empty one. One thread uses it at a time, except
// where any may.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <unordered_map>

#include "qon/sync.h"
#include "reporting/model/reports_db_model.h"
#include "wud_platform/common/sqlite_file.h"

namespace bl::reporting {

struct ReportsLimits {
  std::optional<std::uint32_t> megabytes;
  std::optional<std::uint32_t> days;

  bool operator==(const ReportsLimits&) const = default;
};

class ReportsDatabase {
 public:
  // Tells the self-defence of a file.
  using ProtectFile = std::function<void(const std::u16string& path)>;

  // Waits for other users of the file end with the event `stop`.
  ReportsDatabase(const ReportsDbModel& model, std::u16string path, qon::ITracer* tracer,
                  ProtectFile protectFile, qon::Event& stop);

  // Makes the file ready for writing. False when that fails for a reason that may pass: try again
  // later. What it throws ends the reporting.
  bool Start();
  void Close() { m_db.reset(); }
  // Null before the start, and when the file could not be opened.
  sqlite_wrappers::SqliteDb* Connection() const { return m_db.get(); }

  // Another connection, for whoever reads reports.
  std::unique_ptr<sqlite_wrappers::SqliteDb> Connect() const;

  // Stands in the transaction of each batch: age limits go by what the file knows of the time.
  void KeepAges() { m_ages.Keep(*m_db); }
  // Stands outside of transactions. Never fails a caller.
  void ApplyLimits(const ReportsLimits& limits);
  // Removes all reports. Opens the file if need be.
  void Clear();
  // Starts a new file. The old one stays in use, and this throws, when it cannot be removed.
  void Replace();

  // An interrupted run may have left damage that the writer does not come upon for long, while
  // readers fail. Only a check of the whole file finds it.
  bool IsSuspect() const { return m_db && m_isSuspect; }
  // Any thread may check, and keeps nobody from the file.
  bool IsDamaged();
  // Ends the check soon. Its answer means nothing then.
  void InterruptCheck();
  void EndSuspicion(bool isDamaged);

  // What the file and SQLite's files beside it take on the disk, in bytes. Any thread may ask.
  std::uint64_t GetSize() const;
  // The file itself and the one beside it that holds the newest reports.
  void Protect() const;

 private:
  void OpenOrCreate();
  void Open();
  void Create();
  void OpenExisting();
  bool Upgrade();
  void Remove();
  void DropReports();

  void DeleteOldRows(const ReportsLimits& limits);
  std::int64_t CountRowsOverLimit(std::uint64_t megabytes) const;
  std::int64_t DeleteEvents(const std::string& condition, std::int64_t value);
  std::int64_t DeleteRowsBefore(const TableModel& table, qon::FileTime time);

  const ReportsDbModel& m_model;
  const std::u16string m_path;
  const std::u16string m_walPath;
  const qon::objptr_t<qon::ITracer> m_tracer;
  const ProtectFile m_protectFile;
  qon::Event& m_stop;
  int m_attempts = 10;  // to open a file that is locked, a second apart
  std::unordered_map<std::int64_t, std::string> m_eventTables;  // by the numbers in the base table
  std::unique_ptr<sqlite_wrappers::SqliteDb> m_db;
  sqlite_wrappers::DatabaseAges m_ages;
  bool m_isSuspect = false;

  std::mutex m_checkLock;
  std::weak_ptr<sqlite_wrappers::SqliteDb> m_check;  // lives as long as the check runs
};

}  // namespace bl::reporting
