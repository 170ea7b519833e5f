/*
 * Sorts accounts into the system's, services and possible users, and decides by this whether a
 * file's owner or access list lets others meddle with it. OpenItself is the base for opening
 * without following links; OpenSystemOwned and CloseToOthers then check the open entry itself, so
 * what was checked can't be exchanged for something else. The rest writes files closed to others
 * and removes foreign ones.
 */
#include "common/system_owned.h"

#include <algorithm>

#include "common/temp_file.h"
#include "platform/windows/file_security.h"
#include "platform/windows/last_error.h"
#include "platform/windows/reparse_point.h"
#include "qon/filesystem.h"
#include "qon/number_text.h"

namespace bl {

windows::AccessList GetAccessOfSystem() {
  using namespace windows;
  // Both flags together pass the rights on to files and to folders made below.
  constexpr std::uint8_t kAllBelow = OBJECT_INHERIT_ACE | CONTAINER_INHERIT_ACE;
  return {{*ConvertStringSidToSid(kLocalSystem), GENERIC_ALL, kAllBelow},
          {*ConvertStringSidToSid(kAdministrators), GENERIC_ALL, kAllBelow}};
}

bool IsOfSystem(const windows::Sid& user) {
  const std::u16string text = windows::ConvertSidToStringSid(user);
  return text == windows::kLocalSystem || text == windows::kAdministrators ||
         text == windows::kTrustedInstaller;
}

// Everyone counts as a user here, which matters for rights; IsUsers takes it out again for owners.
// Creator Owner only stands in for whoever makes an entry, so it is no account of its own.
bool MayBeUser(const windows::Sid& user) {
  const std::u16string text = windows::ConvertSidToStringSid(user);
  const bool isService =
      text == u"S-1-5-19" || text == u"S-1-5-20" || text.starts_with(u"S-1-5-80-");
  return !isService && !IsOfSystem(user) && text != windows::kCreatorOwner;
}

bool IsUsers(const windows::Sid& owner) {
  return MayBeUser(owner) && windows::ConvertSidToStringSid(owner) != windows::kEveryone;
}

bool OpenItself(const std::u16string& path, std::uint32_t access, std::uint32_t share,
                windows::File& entry, std::uint32_t flags) {
  windows::FileData data;
  // With this flag a link is opened itself instead of its target, so its attribute shows up in the
  // data.
  if (!entry.Open(path, access, share, windows::OPEN_EXISTING,
                  flags | windows::FILE_FLAG_OPEN_REPARSE_POINT) ||
      !entry.GetData(data)) {
    return false;
  }
  if (!(data.attributes & windows::FILE_ATTRIBUTE_REPARSE_POINT)) return true;
  // A refused link leaves the caller no open entry.
  entry.Close();
  return windows::Fail(windows::ERROR_ACCESS_DENIED);
}

bool OpenSystemOwned(const std::u16string& path, windows::File& entry) {
  windows::Sid owner;
  // Sharing for deletion is left out, which keeps others from renaming or deleting the entry while
  // it is open. The backup flag is needed to open folders. An owner that can't be read is refused
  // like a user.
  return OpenItself(path, windows::GENERIC_READ,
                    windows::FILE_SHARE_READ | windows::FILE_SHARE_WRITE, entry,
                    windows::FILE_FLAG_BACKUP_SEMANTICS) &&
         ((windows::GetFileOwner(entry, owner) && !IsUsers(owner)) ||
          windows::Fail(windows::ERROR_ACCESS_DENIED));
}

std::optional<std::string> ReadSystemOwned(const std::u16string& path, std::uint64_t maximum) {
  windows::File held;
  // The file stays held while it is read by its path, so the path can't lead to another one
  // meanwhile.
  return OpenSystemOwned(path, held) ? windows::ReadWholeFile(path, maximum) : std::nullopt;
}

bool IsOpenToOthers(const windows::File& entry) {
  windows::AccessList list;
  // A list that can't be read counts as open to others.
  return !windows::GetFileAccessList(entry, list) ||
         std::any_of(list.begin(), list.end(), [](const windows::AccessEntry& rights) {
           return rights.mask & windows::kRightsToChange && MayBeUser(rights.user);
         });
}

bool CloseToOthers(const std::u16string& path) {
  constexpr std::uint32_t kShareAll =
      windows::FILE_SHARE_READ | windows::FILE_SHARE_WRITE | windows::FILE_SHARE_DELETE;
  windows::File entry;
  windows::FileData data;
  windows::Sid owner;
  // All conditions are checked on the open entry before its list changes, and one that fails
  // leaves it as it was. The list belongs to the file, not to a name, so closing it would close a
  // second name too. Being protected, it takes over no rights from the folder above.
  return OpenItself(path, windows::READ_CONTROL | windows::WRITE_DAC, kShareAll, entry,
                    windows::FILE_FLAG_BACKUP_SEMANTICS) &&
         windows::GetFileOwner(entry, owner) && IsOfSystem(owner) && entry.GetData(data) &&
         (data.links == 1 || data.attributes & windows::FILE_ATTRIBUTE_DIRECTORY) &&
         windows::SetFileAccessList(entry, GetAccessOfSystem(), /*isProtected=*/true);
}

bool WriteClosedToOthers(const std::u16string& path, std::string_view content) {
  const TempFile made{path + u"-" + qon::GuidToString(qon::CreateGuid())};  // nobody can be there
  windows::File file;
  // Nobody else can open the file while it is written, and the list is set before the first byte,
  // so the content is never there with the folder's rights.
  if (!file.Open(made.Path(), windows::GENERIC_WRITE | windows::WRITE_DAC, 0,
                 windows::CREATE_NEW) ||
      !windows::SetFileAccessList(file, GetAccessOfSystem(), /*isProtected=*/true) ||
      !file.Write(content.data(), content.size()) || !(content.empty() || file.Flush())) {
    return false;
  }
  // The file was opened without sharing, so it couldn't be moved while still open.
  file.Close();
  return windows::MoveFile(made.Path(), path, /*replace=*/true);
}

bool HasSecondName(const std::u16string& file) {
  windows::FileData entry;
  // The count of links says this only for files, so folders are left out.
  return windows::GetFileData(file, entry) && entry.links > 1 &&
         !(entry.attributes & windows::FILE_ATTRIBUTE_DIRECTORY);
}

bool IsForeign(const std::u16string& path) {
  windows::FileData entry;
  windows::Sid owner;
  // A link is foreign whoever owns it; the owner is looked at only for the rest.
  return windows::GetFileData(path, entry) &&
         (entry.attributes & windows::FILE_ATTRIBUTE_REPARSE_POINT ||
          (windows::GetFileOwner(path, owner) && IsUsers(owner)));
}

qon::result_t RemoveForeign(const std::u16string& path) {
  return IsForeign(path) ? RemoveEntry(path) : qon::sOk;
}

qon::result_t RemoveEntry(const std::u16string& path) {
  windows::SetFileAttributes(path, windows::FILE_ATTRIBUTE_NORMAL);  // no longer read-only
  const qon::result_t removed = qon::filesystem::DeleteFile(path);
  // A folder can't be deleted as a file, so it fails above and is removed here with its content.
  return qon::QON_SUCCEEDED(removed) ? removed : qon::filesystem::RemoveAll(path);
}

}  // namespace bl
