#include "reporting/writer/reports_folder.h"

#include "common/sqlite_vfs.h"
#include "common/system_owned.h"
#include "platform/windows/last_error.h"
#include "platform/windows/reparse_point.h"
#include "platform/windows/security.h"
#include "qon/exception.h"
#include "qon/filesystem.h"
#include "qon/number_text.h"
#include "qon/trace.h"
#include "reporting/writer/folder_access.h"

namespace bl::reporting {
namespace {

constexpr const char* kSource = "reporting\\reports_writer";

bool OpenFolder(const std::u16string& path, windows::File& folder) {
  return folder.Open(path, windows::GENERIC_READ | windows::WRITE_DAC | windows::WRITE_OWNER,
                     windows::FILE_SHARE_READ | windows::FILE_SHARE_WRITE, windows::OPEN_EXISTING,
                     windows::FILE_FLAG_BACKUP_SEMANTICS | windows::FILE_FLAG_OPEN_REPARSE_POINT);
}

// Refused for a link, and while somebody keeps the folder to himself: he could make it one.
windows::File Hold(const std::u16string& path) {
  windows::File folder;
  qon::Check(OpenFolder(path, folder) && qon::filesystem::CheckIsDirectory(path) == qon::sOk,
             kSource, 0);
  return folder;
}

void Create(const std::u16string& database, qon::ITracer* tracer) {
  const std::u16string folder(qon::filesystem::GetParentPath(database));
  QON_TRACE(tracer, 700) << folder << " not exists";
  const qon::result_t created = qon::filesystem::CreateDirectories(folder);
  if (!qon::QON_SUCCEEDED(created)) {
    throw qon::ResultCodeException(kSource, 0, created,
                                   u"Cannot create folder for reports, error: " +
                                       qon::FromUtf8(std::to_string(windows::GetLastError())) +
                                       u" code: " + qon::HexText16(created));
  }
  sqlite_wrappers::MakeLogIndex(database);  // before anybody else can
  if (!SetFolderAccess(folder, tracer)) {
    QON_TRACE(tracer, 300) << "Cannot grant access to database for INTERACTIVE, reports in UI "
                              "may be inaccessible";
  }
}

bool IsLink(const std::u16string& path) {
  windows::FileData entry;
  return windows::GetFileData(path, entry) &&
         entry.attributes & windows::FILE_ATTRIBUTE_REPARSE_POINT;
}

// What stands in the place of the database or of SQLite's files beside it, and is none of them.
std::vector<std::u16string> FindForeign(const std::u16string& database, SecondNames allowed) {
  std::vector<std::u16string> foreign;
  for (const std::u16string_view ending : {u"", u"-wal", u"-shm", u"-copy"}) {
    const std::u16string file = database + std::u16string(ending);
    const bool isFolder = qon::filesystem::CheckIsDirectory(file) == qon::sOk;
    const bool mayBeShared =
        allowed == SecondNames::kOfReports && (ending.empty() || ending == u"-wal");
    if (isFolder || IsLink(file) || (!mayBeShared && HasSecondName(file))) foreign.push_back(file);
  }
  return foreign;
}

void Remove(const std::u16string& path, qon::ITracer* tracer) {
  const qon::result_t removed = RemoveEntry(path);
  QON_TRACE(tracer, 300) << path
                         << " is none of the reports, removed: " << qon::ResultText{removed};
  qon::CheckResult(removed, kSource, 0);
}

}  // namespace

// It leads there just as a link does.
bool HasSecondName(const std::u16string& file) {
  windows::FileData entry;
  return windows::GetFileData(file, entry) && entry.links > 1 &&
         !(entry.attributes & windows::FILE_ATTRIBUTE_DIRECTORY);
}

windows::File SecureReportsFolder(const std::u16string& database, qon::ITracer* tracer,
                                  SecondNames allowed) {
  const std::u16string path(qon::filesystem::GetParentPath(database));
  const bool isFile = qon::filesystem::CheckExists(path) == qon::sOk &&
                      qon::filesystem::CheckIsDirectory(path) == qon::sFalse;
  if (isFile || IsLink(path)) Remove(path, tracer);
  if (qon::filesystem::CheckExists(path) != qon::sOk) Create(database, tracer);
  windows::File above, folder = Hold(path);
  if (OpenFolder(std::u16string(qon::filesystem::GetParentPath(path)), above)) {
    LimitFolderAccess(above);
  }
  LimitFolderAccess(folder);
  for (const std::u16string& file : FindForeign(database, allowed)) Remove(file, tracer);
  sqlite_wrappers::CloseJournal(database);
  return folder;
}

windows::File HoldReportsFolder(const std::u16string& database) {
  windows::File folder = Hold(std::u16string(qon::filesystem::GetParentPath(database)));
  qon::Check(FindForeign(database, SecondNames::kOfNone).empty(), kSource, 0);
  return folder;
}

}  // namespace bl::reporting
