/*
 * Moves a file or a folder to its place and turns the outcome into a result. A folder has its
 * files flushed one by one before it is moved or exchanged.
 */
#include "wud_platform/src/ipm/updates/moved_file.h"

#include "common/put_in_place.h"
#include "common/recursive_directory_walk.h"
#include "platform/windows/file.h"
#include "platform/windows/last_error.h"
#include "platform/windows/replace_file.h"
#include "qon/filesystem.h"

namespace bl::ipm {
namespace {

// Wrap the call itself in this: another call in between could change the last error.
qon::result_t ToResult(bool done) {
  return done ? qon::sOk : qon::Win32ErrorToResult(windows::GetLastError());
}

qon::result_t FlushFilesIn(const std::u16string& folder) {
  RecursiveDirectoryWalk walk;
  qon::result_t result = walk.Open(folder);
  // The walk ends with a success other than sOk, so callers must test for success and not for sOk.
  while (result == qon::sOk) {
    const qon::FindData& entry = walk.Current();
    if (entry.IsFile()) {
      result = ToResult(FlushFile(qon::filesystem::Join(walk.CurrentDirectory(), entry.name)));
    }
    if (result == qon::sOk) result = walk.Increment();
  }
  return result;
}

}  // namespace

qon::result_t MoveFileOver(const std::u16string& from, const std::u16string& to) {
  return ToResult(PutInPlace(from, to));
}

qon::result_t MoveFolderInto(const std::u16string& from, const std::u16string& to) {
  const qon::result_t flushed = FlushFilesIn(from);
  if (!qon::QON_SUCCEEDED(flushed)) return flushed;
  // After an exchange the old folder lies at "from", and the caller has to remove it.
  const bool isTaken = qon::filesystem::CheckExists(to) == qon::sOk;
  return ToResult(isTaken ? windows::Exchange(from, to) : windows::MoveFile(from, to));
}

}  // namespace bl::ipm
