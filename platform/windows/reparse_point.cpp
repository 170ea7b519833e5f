/*
 * Turns an open, empty directory into a symbolic link without leaving its name vacant in between.
 * The link is first made beside the directory under a temporary name, then the two entries are
 * exchanged, and the directory is removed under the name it got.
 */
#include "platform/windows/reparse_point.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>

#include "platform/windows/file_security.h"
#include "platform/windows/last_error.h"
#include "platform/windows/native_file.h"
#include "platform/windows/path.h"

namespace windows {

bool SetReparsePoint(const File& folder, std::u16string_view target) {
  namespace fs = std::filesystem;
  // `opened` is what the descriptor holds, `present` what now stands under its name; differing
  // inode numbers end the call.
  struct stat opened, present;
  if (fstat(folder.Descriptor(), &opened) != 0) return Fail(ERROR_INVALID_HANDLE);
  if (!folder.Allows(FILE_WRITE_ATTRIBUTES) && !folder.Allows(GENERIC_WRITE)) {
    return Fail(ERROR_ACCESS_DENIED);
  }
  std::error_code error;
  const fs::path native =
      fs::read_symlink("/proc/self/fd/" + std::to_string(folder.Descriptor()), error);
  // One that was removed meanwhile has no name any more.
  if (lstat(native.c_str(), &present) != 0 || present.st_ino != opened.st_ino) {
    return Fail(ERROR_ACCESS_DENIED);
  }
  if (!S_ISDIR(present.st_mode)) return Fail(ERROR_DIRECTORY);
  // The thread's id keeps two threads from making the same temporary name.
  const std::string link = native.string() + ".link" + std::to_string(gettid());
  const std::string leadsTo = NativePath(target);
  if (leadsTo.empty()) return false;
  Sid owner;  // it stays what it was to the folder
  GetFileOwner(WindowsPath(native.string()), owner);
  if (symlink(leadsTo.c_str(), link.c_str()) != 0) return FailOn(link);
  GiveLink(link, owner);
  // An entry that is made there meanwhile keeps the folder one.
  if (renameat2(AT_FDCWD, link.c_str(), AT_FDCWD, native.c_str(), RENAME_EXCHANGE) == 0) {
    // rmdir refuses a directory with entries, so the exchange is undone and the unlink below meets
    // the link.
    if (rmdir(link.c_str()) == 0) return true;
    renameat2(AT_FDCWD, link.c_str(), AT_FDCWD, native.c_str(), RENAME_EXCHANGE);
  }
  unlink(link.c_str());
  return Fail(ERROR_DIR_NOT_EMPTY);
}

}  // namespace windows
