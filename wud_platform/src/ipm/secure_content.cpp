/*
 * Takes a content folder over from the users. SecureContent first deals with the parent and with a
 * folder that is itself foreign, then walks the items, and changes the folder last. An interrupted
 * run therefore leaves IsSecure false, and the next one walks again.
 */
#include "secure_content.h"

#include <vector>

#include "common/own_folder.h"
#include "common/system_owned.h"
#include "qon/filesystem.h"
#include "qon/system.h"

namespace bl::ipm {
namespace {

// Collects the paths first, so that entries can be removed without a search still running over
// them.
std::vector<std::u16string> FindAllIn(const std::u16string& folder) {
  std::vector<std::u16string> paths;
  qon::FileFind search;
  for (auto found = qon::OpenFolderSearch(search, folder); found == qon::sOk;
       found = search.Next()) {
    if (qon::FileFind::IsDotOrDotDot(search.GetName())) continue;
    paths.push_back(qon::filesystem::Join(folder, search.GetName()));
  }
  return paths;
}

// Whether nothing there was a user's.
bool Secure(const std::u16string& path) {
  if (IsForeign(path)) return RemoveEntry(path), false;
  if (qon::filesystem::CheckIsDirectory(path) != qon::sOk) return MakeOwnFile(path), true;
  MakeOwnFolder(path);
  bool isOwn = true;
  // The operator does not short-circuit, so entries behind a foreign one are treated too.
  for (const std::u16string& entry : FindAllIn(path)) isOwn &= Secure(entry);
  return isOwn;
}

// The folder is the last one that users can't add to any more, so that it tells whether all is
// done.
bool IsSecure(const std::u16string& folder) {
  constexpr std::uint32_t kShareAll =
      windows::FILE_SHARE_READ | windows::FILE_SHARE_WRITE | windows::FILE_SHARE_DELETE;
  windows::File held;
  // Windows opens a folder only with the backup flag.
  return OpenItself(folder, windows::READ_CONTROL, kShareAll, held,
                    windows::FILE_FLAG_BACKUP_SEMANTICS) &&
         IsOwn(held);
}

}  // namespace

void SecureContent(const std::u16string& folder, ContentOrigin origin) {
  MakeOwnFolder(std::u16string(qon::filesystem::GetParentPath(folder)));
  RemoveForeign(folder);
  if (IsSecure(folder) || qon::filesystem::CheckIsDirectory(folder) != qon::sOk) return;
  for (const std::u16string& item : FindAllIn(folder)) {
    // Secure stands first so that it runs whatever the origin is.
    if (!Secure(item) && origin == ContentOrigin::kDownloaded) RemoveEntry(item);
  }
  MakeOwnFolder(folder);
}

}  // namespace bl::ipm
