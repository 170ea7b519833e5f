#include "wud_platform/src/ipm/updates/moved_file.h"

#include "platform/windows/file.h"
#include "platform/windows/last_error.h"

namespace bl::ipm {

qon::result_t MoveFileOver(std::u16string_view from, std::u16string_view to) {
  if (windows::MoveFile(from, to, true)) return qon::sOk;
  return qon::Win32ErrorToResult(windows::GetLastError());
}

}  // namespace bl::ipm
