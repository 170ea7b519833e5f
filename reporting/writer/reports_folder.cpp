#include "reporting/writer/reports_folder.h"

#include "common/system_owned.h"
#include "platform/windows/file_security.h"
#include "platform/windows/last_error.h"
#include "qon/exception.h"
#include "qon/filesystem.h"
#include "qon/number_text.h"
#include "qon/trace.h"

namespace bl::reporting {
namespace {

constexpr const char* kSource = "reporting\\reports_writer";
constexpr std::uint32_t kRights = windows::READ_CONTROL | windows::WRITE_DAC | windows::WRITE_OWNER;
constexpr std::uint32_t kShareUse = windows::FILE_SHARE_READ | windows::FILE_SHARE_WRITE;

bool Fail(qon::ITracer* tracer, const char* message) {
  QON_TRACE(tracer, 300) << message << windows::GetLastError();
  return false;
}

// Leaves others the rights to read that they have.
bool LeaveReading(const windows::File& entry, qon::ITracer* tracer) {
  using namespace windows;
  AccessList former, list = GetAccessOfSystem();
  if (!GetFileAccessList(entry, former)) return Fail(tracer, "Failed to get dacl: ");
  list.push_back({*ConvertStringSidToSid(kInteractive), GENERIC_READ, OBJECT_INHERIT_ACE});
  for (AccessEntry& other : former) {
    if (other.mask & GENERIC_ALL) other.mask |= GENERIC_READ;
    other.mask &= ~kRightsToChange;
    if (other.mask && !IsOfSystem(other.user)) list.push_back(std::move(other));
  }
  return SetFileAccessList(entry, list, /*isProtected=*/true) ||
         Fail(tracer, "Failed to set dacl: ");
}

// Whether others have more rights than those to read, by a former version or by the folders above.
bool IsOthers(const windows::File& entry) {
  windows::Sid owner;
  return !windows::GetFileOwner(entry, owner) || !IsOfSystem(owner) || IsOpenToOthers(entry);
}

void TakeFromOthers(const windows::File& entry, qon::ITracer* tracer) {
  if (!IsOthers(entry)) return;
  windows::SetFileOwner(entry, *windows::ConvertStringSidToSid(windows::kLocalSystem));
  LeaveReading(entry, tracer);
}

bool OpenFolder(const std::u16string& path, windows::File& folder) {
  return OpenItself(path, windows::GENERIC_READ | kRights, kShareUse, folder,
                    windows::FILE_FLAG_BACKUP_SEMANTICS);
}

void Create(const std::u16string& folder, qon::ITracer* tracer) {
  QON_TRACE(tracer, 700) << folder << " not exists";
  const qon::result_t created = qon::filesystem::CreateDirectories(folder);
  if (!qon::QON_SUCCEEDED(created)) {
    throw qon::ResultCodeException(kSource, 0, created,
                                   u"Cannot create folder for reports, error: " +
                                       qon::FromUtf8(std::to_string(windows::GetLastError())) +
                                       u" code: " + qon::HexText16(created));
  }
  if (!SetFolderAccess(folder, tracer)) {
    QON_TRACE(tracer, 300) << "Cannot grant access to database for INTERACTIVE, reports in UI "
                              "may be inaccessible";
  }
}

void Remove(const std::u16string& path, qon::ITracer* tracer) {
  const qon::result_t removed = RemoveEntry(path);
  QON_TRACE(tracer, 300) << path
                         << " is none of the reports, removed: " << qon::ResultText{removed};
  qon::CheckResult(removed, kSource, 0);
}

// One with a second name may be somebody else's, and is left alone.
void TakeFile(const std::u16string& path, qon::ITracer* tracer) {
  windows::File file;
  windows::FileData data;
  if (OpenItself(path, kRights, kShareUse, file) && file.GetData(data) && data.links == 1) {
    TakeFromOthers(file, tracer);
  }
}

}  // namespace

bool SetFolderAccess(const std::u16string& folder, qon::ITracer* tracer) {
  windows::File file;
  if (!OpenItself(folder, windows::READ_CONTROL | windows::WRITE_DAC, 0, file,
                  windows::FILE_FLAG_BACKUP_SEMANTICS)) {
    return Fail(tracer, "Failed to open reports folder: ");
  }
  return LeaveReading(file, tracer);
}

bool HasSecondName(const std::u16string& file) {
  windows::FileData entry;
  return windows::GetFileData(file, entry) && entry.links > 1;
}

bool CouldOthersWrite(const std::u16string& database) {
  for (const std::u16string ending : {u"", u"-wal", u"-shm"}) {
    windows::File file;
    if (HasSecondName(database + ending) ||
        (OpenItself(database + ending, windows::READ_CONTROL, kShareUse, file) && IsOthers(file))) {
      return true;
    }
  }
  return false;
}

windows::File SecureReportsFolder(const std::u16string& database, qon::ITracer* tracer) {
  constexpr std::uint32_t kNoFile =
      windows::FILE_ATTRIBUTE_DIRECTORY | windows::FILE_ATTRIBUTE_REPARSE_POINT;
  const std::u16string path(qon::filesystem::GetParentPath(database));
  windows::FileData found;
  const bool isThere = windows::GetFileData(path, found);
  const bool isFolder = (found.attributes & kNoFile) == windows::FILE_ATTRIBUTE_DIRECTORY;
  if (isThere && !isFolder) Remove(path, tracer);
  if (qon::filesystem::CheckExists(path) != qon::sOk) Create(path, tracer);
  windows::File folder;
  // Refused for a link, and while somebody keeps the folder to himself: he could make it one.
  qon::Check(OpenFolder(path, folder) && qon::filesystem::CheckIsDirectory(path) == qon::sOk,
             kSource, 0);
  windows::File above;
  if (OpenFolder(std::u16string(qon::filesystem::GetParentPath(path)), above)) {
    TakeFromOthers(above, tracer);
  }
  TakeFromOthers(folder, tracer);
  for (const std::u16string ending : {u"-journal", u"-copy", u"-shm", u"-wal", u""}) {
    const std::u16string file = database + ending;
    if (!windows::GetFileData(file, found)) continue;
    const bool isLeft = ending == u"-journal" || ending == u"-copy" ||
                        (ending == u"-shm" && found.links > 1) || found.attributes & kNoFile;
    if (isLeft) Remove(file, tracer);
    TakeFile(file, tracer);
  }
  return folder;
}

bool CanOthersStillWrite(const std::u16string& database) {
  for (const std::u16string ending : {u"", u"-wal", u"-shm"}) {
    windows::File file;
    if (!file.Open(database + ending, windows::GENERIC_READ, windows::FILE_SHARE_READ,
                   windows::OPEN_EXISTING) &&
        windows::GetLastError() == windows::ERROR_SHARING_VIOLATION) {
      return true;
    }
  }
  return false;
}

}  // namespace bl::reporting
