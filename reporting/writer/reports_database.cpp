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

template <class... Codes>
bool HasCode(const SqliteError& error, Codes... codes) {
  return (... || (error.PrimaryCode() == codes));
}

}  // namespace

ReportsDatabase::ReportsDatabase(const ReportsDbModel& model, std::u16string path,
                                 qon::ITracer* tracer, ProtectFile protectFile, MustEnd mustEnd)
    : m_model(model),
      m_path(std::move(path)),
      m_walPath(m_path + u"-wal"),
      m_tracer(tracer),
      m_protectFile(std::move(protectFile)),
      m_mustEnd(std::move(mustEnd)) {}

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
  KeepSharedReports();
  const windows::File folder = SecureReportsFolder(m_path, m_tracer.Get());
  try {
    if (qon::filesystem::CheckExists(m_path) == qon::sOk) {
      OpenExisting();
    } else {
      QON_TRACE(m_tracer, 700) << "Creating new reports database: " << m_path;
      Create();
    }
  } catch (const SqliteError& error) {
    if (!IsDamage(error)) throw;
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

// Some programs that make backups give the files second names. The service writes to no file that
// may be somebody else's, so that the reports go on in one of their own. What holds none is left,
// and removed like anything foreign.
void ReportsDatabase::KeepSharedReports() const {
  const windows::File folder = SecureReportsFolder(m_path, m_tracer.Get(), SecondNames::kOfReports);
  const bool isShared = HasSecondName(m_path) || HasSecondName(m_walPath);
  if (!isShared || qon::filesystem::CheckExists(m_path) != qon::sOk) return;
  const std::u16string copy = m_path + u"-copy";
  if (!CopyReports(copy)) return;
  qon::Check(windows::MoveFile(copy, m_path, /*replace=*/true), kSource, 0);
  sqlite_wrappers::DeleteLog(m_path);
  QON_TRACE(m_tracer, 500) << "Reports had a second name, and have a file of their own now";
}

bool ReportsDatabase::CopyReports(const std::u16string& copy) const {
  qon::filesystem::DeleteFile(copy);
  try {
    SqliteDb shared(m_path, m_tracer, OpenMode::kOnlyRead);
    shared.StopReadingWhen(m_mustEnd);
    shared.IgnoreTriggersViewsAndChecks();
    shared.WaitForLocks(m_lockTimeout);
    shared.RefuseComputedValues();
    shared.Prepare("select 1 from Version, TaskEvent;").Step();
    shared.CopyTo(copy);
    return true;
  } catch (const SqliteError& error) {
    qon::filesystem::DeleteFile(copy);
    // "Read-only" stands for changes that somebody else has left half-done.
    if (IsCauseOutside(error) && !HasCode(error, SQLITE_READONLY)) throw;
    return false;
  }
}

void ReportsDatabase::Create() {
  Open();
  m_model.CreateSchema(*m_db);
}

void ReportsDatabase::OpenExisting() {
  QON_TRACE(m_tracer, 700) << "Opening existing reports database: " << m_path;
  // Whoever ends in order leaves no new rows. Somebody who has read since leaves an empty file.
  std::uint64_t newRows = 0;
  qon::filesystem::GetFileSize(m_walPath, newRows);
  m_wasInterrupted = newRows > 0;
  Open();
  if (!m_model.IsSchemaCurrent(*m_db) && !Upgrade()) {
    QON_TRACE(m_tracer, 700) << "Version is incompatible, recovering: " << m_path;
    Replace();
  }
  // When it is opened again later on, tasks may run.
  if (!m_hasBeenReady) FixInterruptedTaskStates(*m_db);
}

bool ReportsDatabase::Upgrade() {
  QON_TRACE(m_tracer, 700) << "Version is incompatible, converting: " << m_path;
  try {
    m_model.UpgradeSchema(*m_db);
  } catch (const SqliteError& error) {
    QON_TRACE(ModuleTracer(), 300) << "bl\tCannot convert db for reports " << error;
    if (IsCauseOutside(error)) throw;
    return false;
  }
  Open();
  return m_model.IsSchemaCurrent(*m_db);  // another process may have been faster
}

// A log that was left behind is read while the connection is made, however large it is.
std::unique_ptr<SqliteDb> ReportsDatabase::Connect(OpenMode mode, std::uint32_t lockTimeout,
                                                   const MustEnd& mustEnd) const {
  const windows::File folder = mode == OpenMode::kExisting
                                   ? HoldReportsFolder(m_path)
                                   : SecureReportsFolder(m_path, m_tracer.Get());
  auto db = std::make_unique<SqliteDb>(m_path, m_tracer, mode);
  db->StopReadingWhen(mustEnd);
  db->IgnoreTriggersViewsAndChecks();
  db->WaitForLocks(lockTimeout);
  db->RefuseComputedValues();
  ApplyConnectionPragmas(*db, mode);
  return db;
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
    const std::u16string found = db->Prepare("PRAGMA quick_check(1);").Step().GetColumnText16(0);
    QON_TRACE(m_tracer, 500) << "Checked reports: " << found;
    if (const int failed = db->TakeFailedRead()) throw SqliteError("a page can't be read", failed);
    m_damageForChecks.OnSuccess();
    // Other findings are rows that lack a value: an upgraded file has them.
    return found.starts_with(u"*** in database");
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
  const auto isSameFile = [&, db = m_db.get()] {
    if (!mayGoOn() || m_db.get() != db) return false;
    db->RefuseComputedValues();
    return true;
  };
  try {
    m_db->RefuseComputedValues();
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
