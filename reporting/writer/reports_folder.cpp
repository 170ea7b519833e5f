/*
 * Makes the service the owner of the folder that holds the reports database, and of the files
 * SQLite keeps beside it. SecureReportsFolder does the work; the other two functions only look,
 * one at traces which that work wipes out, the other at handles opened earlier, which outlive a
 * change of rights. They share no state and derive their paths from the database's path and a
 * suffix.
 */
#include "reporting/writer/reports_folder.h"

#include "common/own_folder.h"
#include "platform/windows/last_error.h"
#include "qon/exception.h"
#include "qon/filesystem.h"
#include "qon/number_text.h"
#include "qon/trace.h"

namespace bl::reporting {
namespace {

constexpr const char* kSource = "reporting\\reports_writer";
constexpr std::uint32_t kShareUse = windows::FILE_SHARE_READ | windows::FILE_SHARE_WRITE;

void Remove(const std::u16string& path, qon::ITracer* tracer) {
  const qon::result_t removed = RemoveEntry(path);
  QON_TRACE(tracer, 300) << path
                         << " is none of the reports, removed: " << qon::ResultText{removed};
  qon::CheckResult(removed, kSource, 0);
}

}  // namespace

bool CouldOthersWrite(const std::u16string& database) {
  // `-journal` isn't asked about, as SecureReportsFolder removes it whoever owns it.
  for (const std::u16string ending : {u"", u"-copy", u"-wal", u"-shm"}) {
    windows::File file;
    if (HasSecondName(database + ending) ||
        (OpenItself(database + ending, windows::READ_CONTROL, kShareUse, file) && !IsOwn(file))) {
      return true;
    }
  }
  return false;
}

windows::File SecureReportsFolder(const std::u16string& database, qon::ITracer* tracer) {
  const std::u16string path(qon::filesystem::GetParentPath(database));
  if (qon::filesystem::CheckIsDirectory(path) != qon::sOk) {
    QON_TRACE(tracer, 700) << path << " not exists";
  }
  // The parent too: whoever owned it could rename it, and the folder would move along.
  MakeOwnFolder(std::u16string(qon::filesystem::GetParentPath(path)));
  if (const qon::result_t made = MakeOwnFolder(path); !qon::QON_SUCCEEDED(made)) {
    throw qon::ResultCodeException(kSource, 0, made,
                                   u"Cannot create folder for reports, error: " +
                                       qon::FromUtf8(std::to_string(windows::GetLastError())) +
                                       u" code: " + qon::HexText16(made));
  }
  windows::File folder;
  // FILE_SHARE_DELETE is left out, so nobody can rename or delete the folder while the caller
  // keeps this handle open.
  OpenItself(path, windows::GENERIC_READ, kShareUse, folder, windows::FILE_FLAG_BACKUP_SEMANTICS);
  const bool isThere = qon::filesystem::CheckExists(database) == qon::sOk;
  for (const std::u16string ending : {u"-journal", u"-copy", u"-shm", u"-wal", u""}) {
    constexpr std::uint32_t kNoFile =
        windows::FILE_ATTRIBUTE_DIRECTORY | windows::FILE_ATTRIBUTE_REPARSE_POINT;
    const std::u16string file = database + ending;
    windows::FileData found;
    if (!windows::GetFileData(file, found)) continue;
    // Beside a database a `-copy` is a mere leftover. Without one it may hold the only reports, so
    // it stays unless it has a second name.
    const bool isLeft = ending == u"-journal" || (ending == u"-copy" && isThere);
    const bool isShared = found.links > 1 && (ending == u"-copy" || ending == u"-shm");
    if (isLeft || isShared || found.attributes & kNoFile) Remove(file, tracer);
    MakeOwnFile(file);
  }
  return folder;
}

bool CanOthersStillWrite(const std::u16string& database) {
  for (const std::u16string ending : {u"", u"-wal", u"-shm"}) {
    windows::File file;
    // Sharing reading alone makes Windows refuse the open while another handle may write. A
    // missing file gives another error and counts as no.
    if (!file.Open(database + ending, windows::GENERIC_READ, windows::FILE_SHARE_READ,
                   windows::OPEN_EXISTING) &&
        windows::GetLastError() == windows::ERROR_SHARING_VIOLATION) {
      return true;
    }
  }
  return false;
}

}  // namespace bl::reporting
