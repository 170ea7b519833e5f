#include "wud_platform/src/ipm/updates/moved_file.h"

#include "platform/windows/file.h"
#include "platform/windows/last_error.h"
#include "qon/filesystem.h"

namespace bl::ipm {

qon::result_t MoveFileOver(std::u16string_view from, std::u16string_view to) {
  if (windows::MoveFile(from, to, true)) return qon::sOk;
  if (windows::GetLastError() != windows::ERROR_NOT_SAME_DEVICE) {
    return qon::Win32ErrorToResult(windows::GetLastError());
  }
  const qon::result_t copied = qon::filesystem::CopyFile(from, to, false);
  if (qon::QON_SUCCEEDED(copied)) qon::filesystem::DeleteFile(from);
  return copied;
}

}  // namespace bl::ipm
