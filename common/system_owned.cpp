#include "common/system_owned.h"

#include <algorithm>

#include "platform/windows/file_security.h"
#include "platform/windows/last_error.h"
#include "platform/windows/reparse_point.h"
#include "qon/filesystem.h"

namespace bl {

bool IsOfSystem(const windows::Sid& user) {
  const std::u16string text = windows::ConvertSidToStringSid(user);
  return text == windows::kLocalSystem || text == windows::kAdministrators ||
         text == windows::kTrustedInstaller;
}

bool OpenSystemOwned(const std::u16string& path, windows::File& entry) {
  windows::Sid owner;
  return entry.Open(path, windows::GENERIC_READ,
                    windows::FILE_SHARE_READ | windows::FILE_SHARE_WRITE, windows::OPEN_EXISTING,
                    windows::FILE_FLAG_BACKUP_SEMANTICS | windows::FILE_FLAG_OPEN_REPARSE_POINT) &&
         ((windows::GetFileOwner(entry, owner) && IsOfSystem(owner)) ||
          windows::Fail(windows::ERROR_ACCESS_DENIED));
}

std::optional<std::string> ReadSystemOwned(const std::u16string& path, std::uint64_t maximum) {
  windows::File held;
  return OpenSystemOwned(path, held) ? windows::ReadWholeFile(path, maximum) : std::nullopt;
}

bool IsOpenToOthers(const windows::File& entry) {
  windows::AccessList list;
  return !windows::GetFileAccessList(entry, list) ||
         std::any_of(list.begin(), list.end(), [](const windows::AccessEntry& rights) {
           return rights.mask & windows::kRightsToChange && !IsOfSystem(rights.user) &&
                  windows::ConvertSidToStringSid(rights.user) != windows::kCreatorOwner;
         });
}

bool IsForeign(const std::u16string& path) {
  windows::FileData entry;
  windows::Sid owner;
  return windows::GetFileData(path, entry) &&
         (entry.attributes & windows::FILE_ATTRIBUTE_REPARSE_POINT ||
          (windows::GetFileOwner(path, owner) && !IsOfSystem(owner)));
}

qon::result_t RemoveForeign(const std::u16string& path) {
  return IsForeign(path) ? RemoveEntry(path) : qon::sOk;
}

qon::result_t RemoveEntry(const std::u16string& path) {
  const qon::result_t removed = qon::filesystem::DeleteFile(path);
  return qon::QON_SUCCEEDED(removed) ? removed : qon::filesystem::RemoveAll(path);
}

}  // namespace bl
