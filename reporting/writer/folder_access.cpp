#include "reporting/writer/folder_access.h"

#include "platform/windows/file.h"
#include "platform/windows/file_security.h"
#include "platform/windows/last_error.h"
#include "platform/windows/reparse_point.h"
#include "qon/trace.h"

namespace bl::reporting {

bool SetFolderAccess(const std::u16string& folder, qon::ITracer* tracer) {
  constexpr std::uint32_t kReadAndWriteAccessList = 0x60000;
  const auto fail = [tracer](const char* message) {
    QON_TRACE(tracer, 300) << message << windows::GetLastError();
    return false;
  };
  windows::File file;
  if (!file.Open(folder, kReadAndWriteAccessList, 0, windows::OPEN_EXISTING,
                 windows::FILE_FLAG_BACKUP_SEMANTICS | windows::FILE_FLAG_OPEN_REPARSE_POINT)) {
    return fail("Failed to open reports folder: ");
  }
  windows::AccessList list;
  if (!windows::GetFileAccessList(file, list)) return fail("Failed to get dacl: ");
  list.push_back({*windows::ConvertStringSidToSid(windows::kInteractive), windows::GENERIC_ALL,
                  windows::OBJECT_INHERIT_ACE});
  return windows::SetFileAccessList(file, list) || fail("Failed to set dacl: ");
}

}  // namespace bl::reporting
