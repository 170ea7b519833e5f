/*
 * Swaps entries by renaming, so no content is copied. Replacing first gives the new file the old
 * one's owner and mode, and moves it only if that succeeded.
 */
#include "platform/windows/replace_file.h"

#include <fcntl.h>
#include <stdio.h>
#include <unistd.h>

#include "platform/windows/file.h"
#include "platform/windows/native_file.h"
#include "platform/windows/path.h"

namespace windows {
namespace {

bool TakeOverRights(const std::string& from, int to) {
  struct stat status;
  // The owner comes first, as fchown may clear the set-user-ID and set-group-ID bits that fchmod
  // then sets.
  return stat(from.c_str(), &status) == 0 && fchown(to, status.st_uid, status.st_gid) == 0 &&
         fchmod(to, status.st_mode & 07777) == 0;
}

}  // namespace

bool ReplaceFile(std::u16string_view replaced, std::u16string_view replacement) {
  const std::string target = NativePath(replaced);
  const std::string source = NativePath(replacement);
  const int descriptor = OpenNative(source, O_WRONLY);
  if (descriptor < 0) return FailOn(source);
  const bool ready = TakeOverRights(target, descriptor);
  // Reported before close, which could change errno.
  if (!ready) FailOn(target);
  close(descriptor);
  return ready && MoveFile(replacement, replaced, true);
}

bool Exchange(std::u16string_view first, std::u16string_view second) {
  const std::string one = NativePath(first), other = NativePath(second);
  if (one.empty() || other.empty()) return false;
  // The kernel exchanges only entries that both exist.
  const int result = renameat2(AT_FDCWD, one.c_str(), AT_FDCWD, other.c_str(), RENAME_EXCHANGE);
  return result == 0 || FailOn(one);
}

}  // namespace windows
