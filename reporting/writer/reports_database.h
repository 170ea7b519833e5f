// The file of the reports and the connection that writes to it. It is created, upgraded, kept small
// and, when SQLite finds it damaged, emptied. One thread uses it, except where any may.
#pragma once

#include <atomic>

#include "reporting/writer/old_reports.h"
#include "wud_platform/bl/interfaces/persistent_storage.h"

namespace bl::reporting {

class ReportsDatabase {
 public:
  // Tells the self-defence of a file.
  using ProtectFile = std::function<void(const std::u16string& path)>;
  // Whether the product stops and can't wait any longer.
  using MustEnd = std::function<bool()>;

  // `isOurs` keeps that only the service has written to the file. Without it each start looks.
  ReportsDatabase(const ReportsDbModel& model, std::u16string path, qon::ITracer* tracer,
                  ProtectFile protectFile, MustEnd mustEnd = {},
                  std::optional<StoredValue<bool>> isOurs = {});

  // Opens or creates the file if it isn't open, and replaces a damaged one. False when something
  // keeps it from that, which may pass: the next call tries again.
  bool MakeReady();
  void Close() { m_db.reset(); }
  // From now on it waits when others keep the file locked.
  void WaitForOthers(std::uint32_t milliseconds);
  // Null as long as it is not ready.
  sqlite_wrappers::SqliteDb* Connection() const { return m_db.get(); }

  // The next MakeReady replaces the file. Any thread may find that out.
  void SetDamaged() { m_isDamaged = true; }
  // Whether an error of the writing thread tells of damage.
  bool IsDamage(const sqlite_wrappers::SqliteError& error) { return m_damage.IsDamage(error); }
  // Whether the file can be used later on as it is: a lock, a full disk, a missing right, no memory
  // or no free handle.
  static bool IsCauseOutside(const sqlite_wrappers::SqliteError& error);

  // Another connection, for whoever reads reports. Any thread may ask, and never waits. Throws
  // until MakeReady has looked at what others may have written.
  std::unique_ptr<sqlite_wrappers::SqliteDb> Connect() const;

  // Stands in the transaction of each batch: age limits go by what the file knows of the time.
  void KeepAges() {
    m_ages.Keep(*m_db);
    m_damage.OnSuccess();
  }
  // Removes old reports in pieces. Between them `mayGoOn` may use the database. Stands outside of
  // transactions. Never fails a caller; false when others keep the file locked.
  bool ApplyLimits(const ReportsLimits& limits, const MayGoOn& mayGoOn);
  // Removes all reports but those of tasks that still run; on a full disk or in a damaged file,
  // these too.
  void Clear();

  // An interrupted run may have left damage that the writer does not come upon for long, while
  // readers fail. Only a check of the whole file finds it.
  bool WasInterrupted() const { return m_wasInterrupted; }
  // One thread at a time may check, and keeps nobody from the file. Nothing when it can't be told
  // now.
  std::optional<bool> IsDamaged();
  // Ends a check soon, and each later one.
  void EndChecks() { m_areChecksOver = true; }

  // What the file and SQLite's files beside it take on the disk, in bytes. Any thread may ask.
  std::uint64_t GetSize() const;
  // Of that, what is in use: the files stay as large as they are while somebody reads them.
  std::uint64_t GetUsedSize() const { return m_db ? sqlite_wrappers::GetUsedSize(*m_db) : 0; }
  // The file itself and the one beside it that holds the newest reports.
  void Protect() const;

 private:
  std::unique_ptr<sqlite_wrappers::SqliteDb> Connect(sqlite_wrappers::OpenMode mode,
                                                     std::uint32_t lockTimeout,
                                                     const MustEnd& mustEnd) const;
  void OpenOrCreate();
  void LeaveFileThatIsGone();
  bool AreShared() const;
  void KeepSharedReports() const;
  void CopyReports(const std::u16string& copy) const;
  void SetOurs();
  void Open();
  void Create();
  void OpenExisting();
  bool Upgrade();
  void Replace();
  void Remove();
  bool DropReports();
  void FreeDroppedPages();
  std::optional<bool> CheckContent();

  const ReportsDbModel& m_model;
  const std::u16string m_path;
  const std::u16string m_walPath;
  const qon::objptr_t<qon::ITracer> m_tracer;
  const ProtectFile m_protectFile;
  const MustEnd m_mustEnd;
  const std::optional<StoredValue<bool>> m_keptIsOurs;
  std::atomic<bool> m_isOurs;
  bool m_isLookDueAgain = false;  // at the next start, as others still write
  std::unique_ptr<sqlite_wrappers::SqliteDb> m_db;
  sqlite_wrappers::DatabaseAges m_ages;
  sqlite_wrappers::DamageJudge m_damage;
  std::uint32_t m_lockTimeout = 100;   // readers lock it for a moment as they come and go
  std::uint32_t m_failureLevel = 300;  // of the traces; lower once it has been said
  bool m_hasBeenReady = false;
  bool m_wasInterrupted = false;
  std::atomic<bool> m_isDamaged{false};
  std::atomic<int> m_replacements{0};
  std::atomic<bool> m_areChecksOver{false};
  sqlite_wrappers::DamageJudge m_damageForChecks;
};

}  // namespace bl::reporting
