#include "reporting/writer/reports_database.h"

#include <sqlite3.h>

#include "platform/windows/file.h"
#include "qon/exception.h"
#include "qon/filesystem.h"
#include "qon/trace.h"
#include "reporting/model/running_tasks.h"
#include "reporting/writer/reports_folder.h"
#include "wud_platform/bl/module_tracer.h"

namespace bl::reporting {

using sqlite_wrappers::EmptyLog;
using sqlite_wrappers::OpenMode;
using sqlite_wrappers::Savepoint;
using sqlite_wrappers::SqliteDb;
using sqlite_wrappers::SqliteError;

namespace {

constexpr const char* kSource = "reporting\\reports_writer";
// Pages may name each other, and a schema may have no end: whoever could write to a file may have
// made it such that a harmless statement never ends. This is many times what opening one takes.
constexpr int kMostSteps = 10'000'000;

// Throws when nobody can tell now: the log of a file that passes for missing would go.
bool Exists(const std::u16string& path) {
  const qon::result_t exists = qon::filesystem::CheckExists(path);
  qon::CheckResult(exists, kSource, 0);
  return exists == qon::sOk;
}

template <class... Codes>
bool HasCode(const SqliteError& error, Codes... codes) {
  return (... || (error.PrimaryCode() == codes));
}

bool HasDamagedPages(SqliteDb& db, qon::ITracer* tracer) {
  db.LimitSteps(0);
  const std::u16string found = db.Prepare("PRAGMA quick_check(1);").Step().GetColumnText16(0);
  QON_TRACE(tracer, 500) << "Checked reports: " << found;
  if (const int failed = db.TakeFailedRead()) throw SqliteError("a page can't be read", failed);
  // Other findings are rows that lack a value: an upgraded file has them.
  return found.starts_with(u"*** in database");
}

}  // namespace

ReportsDatabase::ReportsDatabase(const ReportsDbModel& model, std::u16string path,
                                 qon::ITracer* tracer, ProtectFile protectFile, MustEnd mustEnd,
                                 std::optional<StoredValue<bool>> isOurs)
    : m_model(model),
      m_path(std::move(path)),
      m_walPath(m_path + u"-wal"),
      m_tracer(tracer),
      m_protectFile(std::move(protectFile)),
      m_mustEnd(std::move(mustEnd)),
      m_keptIsOurs(std::move(isOurs)),
      m_isOurs(m_keptIsOurs && m_keptIsOurs->Get()) {}

bool ReportsDatabase::IsCauseOutside(const SqliteError& error) {
  return !sqlite_wrappers::IsDamage(error) &&
         HasCode(error, SQLITE_BUSY, SQLITE_LOCKED, SQLITE_PROTOCOL, SQLITE_NOMEM, SQLITE_FULL,
                 SQLITE_IOERR, SQLITE_CANTOPEN, SQLITE_READONLY);
}

bool ReportsDatabase::MakeReady() {
  const bool isLogGone = m_db && m_db->IsLogGone();
  if (isLogGone) m_isDamaged = false;  // so it seems to all who read it without
  if (m_db && !m_isDamaged && !isLogGone && !m_db->IsFileGone()) return true;
  try {
    m_isDamaged ? Replace() : OpenOrCreate();
    m_protectFile(m_walPath);
    m_hasBeenReady = true;
    m_failureLevel = 300;
    return true;
  } catch (...) {
    qon::ManageException(m_tracer.Get(), m_failureLevel, "Cannot open reports now: ");
    m_failureLevel = 700;
    Close();
    return false;
  }
}

void ReportsDatabase::OpenOrCreate() {
  LeaveFileThatIsGone();
  if (CouldOthersWrite(m_path)) {
    m_isOurs = false;
    if (m_keptIsOurs) m_keptIsOurs->Set(false);  // also if the look is interrupted
  }
  const windows::File folder = SecureReportsFolder(m_path, m_tracer.Get());
  KeepSharedReports();
  if (!m_isOurs) m_isLookDueAgain = CanOthersStillWrite(m_path);
  try {
    if (Exists(m_path)) {
      OpenExisting();
    } else {
      QON_TRACE(m_tracer, 700) << "Creating new reports database: " << m_path;
      Create();
    }
  } catch (const SqliteError& error) {
    if (IsCauseOutside(error)) throw;
    QON_TRACE(ModuleTracer(), 300) << "bl\tCannot create db for reports, trying to repair" << error;
    Replace();
  }
}

// It may be put back later on, and has to be whole then. What its log still holds would be taken
// for a part of the file that stands in its place by now.
void ReportsDatabase::LeaveFileThatIsGone() {
  if (!m_db) return;
  const bool isFileGone = m_db->IsFileGone();
  EmptyLog(*m_db);
  Close();
  if (isFileGone) sqlite_wrappers::DeleteLog(m_path);
}

bool ReportsDatabase::AreShared() const {
  return HasSecondName(m_path) || HasSecondName(m_walPath);
}

// Some programs that make backups give the files second names. The service writes to no file that
// may be somebody else's, so that the reports go on in one of their own. What holds none is left.
void ReportsDatabase::KeepSharedReports() const {
  const std::u16string copy = m_path + u"-copy";
  if (Exists(m_path) && AreShared()) {
    CopyReports(copy);
    qon::CheckResult(qon::filesystem::DeleteFile(m_path), kSource, 0);
  }
  if (Exists(m_path)) return;
  // From now on the copy is the reports, also at the next start. The former log would damage it.
  sqlite_wrappers::DeleteLog(m_path);
  if (!Exists(copy)) return;
  qon::Check(windows::MoveFile(copy, m_path), kSource, 0);
  QON_TRACE(m_tracer, 500) << "Reports had a second name, and have a file of their own now";
}

// Leaves a copy if there are any.
void ReportsDatabase::CopyReports(const std::u16string& copy) const {
  try {
    SqliteDb shared(m_path, m_tracer, OpenMode::kOnlyRead);
    shared.StopReadingWhen(m_mustEnd);
    shared.LimitSteps(kMostSteps);
    shared.WaitForLocks(m_lockTimeout);
    shared.Prepare("select 1 from Version, TaskEvent;").Step();
    if (!HasForeignRules(shared) && !HasDamagedPages(shared, m_tracer.Get())) shared.CopyTo(copy);
  } catch (const SqliteError& error) {
    qon::filesystem::DeleteFile(copy);
    // "Read-only" stands for changes that somebody else has left half-done.
    if (IsCauseOutside(error) && !HasCode(error, SQLITE_READONLY)) throw;
  }
}

// From now on the file holds nothing but what the service has written.
void ReportsDatabase::SetOurs() {
  m_db->LimitSteps(0);
  m_isOurs = true;
  if (m_keptIsOurs) m_keptIsOurs->Set(!m_isLookDueAgain);
}

void ReportsDatabase::Create() {
  Open();
  m_model.CreateSchema(*m_db);
  SetOurs();
}

void ReportsDatabase::OpenExisting() {
  QON_TRACE(m_tracer, 700) << "Opening existing reports database: " << m_path;
  // Whoever ends in order leaves an empty log.
  std::uint64_t newRows = 0;
  qon::filesystem::GetFileSize(m_walPath, newRows);
  m_wasInterrupted = newRows > 0;
  Open();
  if (!m_isOurs && (HasForeignRules(*m_db) || HasDamagedPages(*m_db, m_tracer.Get()))) {
    throw SqliteError("others have written to the reports", SQLITE_CORRUPT);
  }
  if ((!m_isOurs || !m_model.IsSchemaCurrent(*m_db)) && !Upgrade()) {
    QON_TRACE(m_tracer, 700) << "Version is incompatible, recovering: " << m_path;
    Replace();
  }
  // When it is opened again later on, tasks may run.
  if (!m_hasBeenReady) FixInterruptedTaskStates(*m_db);
}

bool ReportsDatabase::Upgrade() {
  QON_TRACE(m_tracer, 700) << "Version is incompatible, converting: " << m_path;
  bool isCurrent = false;
  try {
    isCurrent = m_model.UpgradeSchema(*m_db, !m_isOurs);
  } catch (const SqliteError& error) {
    QON_TRACE(ModuleTracer(), 300) << "bl\tCannot convert db for reports " << error;
    if (IsCauseOutside(error)) throw;
    return false;
  }
  // Another process may have been faster. What others could write says anything of its version.
  if (m_isOurs && !isCurrent) isCurrent = m_model.IsSchemaCurrent(*m_db);
  if (isCurrent) SetOurs();
  Open();
  return isCurrent;
}

// A log that was left behind is read while the connection is made, however large it is.
std::unique_ptr<SqliteDb> ReportsDatabase::Connect(OpenMode mode, std::uint32_t lockTimeout,
                                                   const MustEnd& mustEnd) const {
  auto db = std::make_unique<SqliteDb>(m_path, m_tracer, mode);
  db->StopReadingWhen(mustEnd);
  if (!m_isOurs) db->LimitSteps(kMostSteps);
  db->WaitForLocks(lockTimeout);
  ApplyConnectionPragmas(*db, mode);
  return db;
}

std::unique_ptr<SqliteDb> ReportsDatabase::Connect() const {
  qon::Check(m_isOurs, kSource, 0);
  return Connect(OpenMode::kExisting, 0, {});
}

void ReportsDatabase::WaitForOthers(std::uint32_t milliseconds) {
  m_lockTimeout = milliseconds;
  if (m_db) m_db->WaitForLocks(milliseconds);
}

void ReportsDatabase::Open() {
  m_db.reset();
  try {
    m_db = Connect(OpenMode::kCreate, m_lockTimeout, m_mustEnd);
  } catch (const SqliteError& error) {
    QON_TRACE(m_tracer, m_failureLevel) << "Failed to open connection: " << error;
    throw;
  }
  m_protectFile(m_path);
}

void ReportsDatabase::Replace() {
  Remove();
  Create();
}

void ReportsDatabase::Remove() {
  const windows::File folder = SecureReportsFolder(m_path, m_tracer.Get());
  m_db.reset();
  if (AreShared()) qon::filesystem::DeleteFile(m_path);  // the other one stays as it is
  const qon::result_t removed = sqlite_wrappers::RemoveDatabase(m_path);
  if (!qon::QON_SUCCEEDED(removed)) {
    QON_TRACE(m_tracer, 500) << "Failed to remove database, error = " << qon::ResultText{removed};
    throw qon::ResultCodeException(kSource, 0, removed, u"Failed to remove database");
  }
  m_isDamaged = false;
  ++m_replacements;
  QON_TRACE(m_tracer, 700) << "Database file removed";
}

std::optional<bool> ReportsDatabase::IsDamaged() {
  const int replacements = m_replacements;
  const std::optional<bool> found = CheckContent();
  // The writer may have come upon the damage meanwhile.
  return m_replacements == replacements ? found : false;
}

std::optional<bool> ReportsDatabase::CheckContent() {
  try {
    const auto isOver = [this] { return m_areChecksOver || (m_mustEnd && m_mustEnd()); };
    const auto db = Connect(OpenMode::kExisting, 0, isOver);
    const bool isDamaged =
        (!m_isOurs && HasForeignRules(*db)) || HasDamagedPages(*db, m_tracer.Get());
    m_damageForChecks.OnSuccess();
    return isDamaged;
  } catch (const SqliteError& error) {
    QON_TRACE(m_tracer, 300) << "Cannot check reports: " << error;
    return m_damageForChecks.IsDamage(error) ? std::optional(true) : std::nullopt;
  } catch (...) {
    qon::ManageException(m_tracer.Get(), "Cannot check reports: ");
    return std::nullopt;
  }
}

void ReportsDatabase::Clear() {
  // Clearing takes room on the disk at first, and so does opening.
  if (!MakeReady() || !DropReports()) {
    Remove();
    MakeReady();  // later on, if there is still no room
  }
  m_model.ClearStatistics();
}

bool ReportsDatabase::DropReports() {
  const auto drop = [this](const TableModel& table) {
    m_db->Exec("drop table " + table.Name() + ";");
  };
  try {
    Savepoint changes(*m_db);
    SaveRunningTasks(*m_db);
    for (const auto& table : m_model.PlainTables()) drop(*table);
    for (const auto& table : m_model.EventTables()) drop(*table);
    drop(m_model.BaseTable());
    m_model.CreateSchema(*m_db);
    RestoreRunningTasks(*m_db);
    changes.Release();
    FreeDroppedPages();
  } catch (const SqliteError& error) {
    if (!IsDamage(error) && !HasCode(error, SQLITE_FULL, SQLITE_IOERR)) throw;
    QON_TRACE(m_tracer, 500) << "Trying to repair reports after error: " << error.Code();
    return false;
  }
  EmptyLog(*m_db);
  return true;
}

// Next to nothing is left to be copied, while giving pages back one by one takes seconds.
void ReportsDatabase::FreeDroppedPages() {
  try {
    m_db->Exec("vacuum;");
  } catch (const SqliteError&) {
    // New reports will fill them.
  }
}

bool ReportsDatabase::ApplyLimits(const ReportsLimits& limits, const MayGoOn& mayGoOn) {
  if (!m_db) return true;
  const auto isSameFile = [&, db = m_db.get()] { return mayGoOn() && m_db.get() == db; };
  try {
    RemoveOldReports(m_model, *m_db, limits, GetSize(), m_ages, isSameFile);
  } catch (const SqliteError& error) {
    if (HasCode(error, SQLITE_BUSY, SQLITE_LOCKED)) return false;
    QON_TRACE(m_tracer, 300) << "Cannot vacuum db for reports: " << error;
    if (!IsDamage(error)) return true;
    SetDamaged();
    MakeReady();
  } catch (...) {
    qon::ManageException(m_tracer.Get(), "Cannot vacuum db for reports");
  }
  return true;
}

std::uint64_t ReportsDatabase::GetSize() const { return sqlite_wrappers::GetDatabaseSize(m_path); }

void ReportsDatabase::Protect() const {
  m_protectFile(m_path);
  m_protectFile(m_walPath);
}

}  // namespace bl::reporting
