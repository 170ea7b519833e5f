/*
 * Empties a folder tree while the folder itself stays. The path is turned into a native one once;
 * from there each step works on names relative to an open folder descriptor, so exchanging a
 * folder higher up cannot redirect it. Failures below the top are passed over.
 */
#include "platform/windows/folder_content.h"

#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <memory>
#include <string>
#include <vector>

#include "platform/windows/last_error.h"
#include "platform/windows/machine_state.h"
#include "platform/windows/native_file.h"
#include "platform/windows/path.h"

namespace windows {
namespace {

using Folder = std::unique_ptr<DIR, int (*)(DIR*)>;

// A folder within another, or by its path with AT_FDCWD; null for a link.
Folder OpenFolder(int parent, const char* name) {
  const int descriptor = openat(parent, name, O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC);
  Folder folder(descriptor < 0 ? nullptr : fdopendir(descriptor), closedir);
  // fdopendir takes over the descriptor only when it succeeds; otherwise it must be closed here.
  if (!folder && descriptor >= 0) close(descriptor);
  return folder;
}

// All names are gathered before anything is removed, because changing a folder during readdir may
// upset the listing.
std::vector<std::string> ReadNames(DIR* folder) {
  std::vector<std::string> names;
  while (const dirent* entry = readdir(folder)) {
    const std::string_view name = entry->d_name;
    if (name != "." && name != "..") names.emplace_back(name);
  }
  return names;
}

void RemoveContent(const Folder& folder) {
  const int parent = dirfd(folder.get());
  for (const std::string& name : ReadNames(folder.get())) {
    struct stat status;
    if (fstatat(parent, name.c_str(), &status, AT_SYMLINK_NOFOLLOW) != 0) continue;
    if (!S_ISDIR(status.st_mode)) {
      if (CanRemove(status)) unlinkat(parent, name.c_str(), 0);
    } else if (const Folder inner = OpenFolder(parent, name.c_str())) {
      RemoveContent(inner);
      // Fails for a folder that is not empty, so one that still holds a file CanRemove refused
      // stays.
      unlinkat(parent, name.c_str(), AT_REMOVEDIR);
    }
  }
}

}  // namespace

bool RemoveFolderContent(std::u16string_view path) {
  const std::string native = NativePath(path);
  if (native.empty()) return false;
  const Folder folder = OpenFolder(AT_FDCWD, native.c_str());
  if (!folder) return FailWithErrno(errno);
  RecordCall("RemoveFolderContent", path);
  RemoveContent(folder);
  return true;
}

}  // namespace windows
