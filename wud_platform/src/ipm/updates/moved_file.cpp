#include "wud_platform/src/ipm/updates/moved_file.h"

#include "platform/windows/file.h"
#include "platform/windows/last_error.h"
#include "platform/windows/replace_file.h"
#include "qon/filesystem.h"

namespace bl::ipm {
namespace {

qon::result_t ToResult(bool done) {
  return done ? qon::sOk : qon::Win32ErrorToResult(windows::GetLastError());
}

}  // namespace

qon::result_t MoveFileOver(std::u16string_view from, std::u16string_view to) {
  return ToResult(windows::MoveFile(from, to, /*replace=*/true));
}

qon::result_t MoveFolderInto(std::u16string_view from, std::u16string_view to) {
  const bool isTaken = qon::filesystem::CheckExists(to) == qon::sOk;
  return ToResult(isTaken ? windows::Exchange(from, to) : windows::MoveFile(from, to));
}

}  // namespace bl::ipm
