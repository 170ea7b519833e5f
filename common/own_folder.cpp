#include "common/own_folder.h"

#include <algorithm>

#include "common/system_owned.h"
#include "platform/windows/file_security.h"
#include "platform/windows/folders.h"
#include "platform/windows/last_error.h"
#include "platform/windows/reparse_point.h"
#include "qon/filesystem.h"
#include "qon/number_text.h"
#include "qon/system.h"

namespace bl {
namespace {

constexpr std::uint32_t kShareAll =
    windows::FILE_SHARE_READ | windows::FILE_SHARE_WRITE | windows::FILE_SHARE_DELETE;
constexpr std::uint32_t kRights = windows::READ_CONTROL | windows::WRITE_DAC | windows::WRITE_OWNER;
constexpr std::uint8_t kAllBelow = windows::OBJECT_INHERIT_ACE | windows::CONTAINER_INHERIT_ACE;

std::u16string AddGuid(const std::u16string& path) {
  return path + u"-" + qon::GuidToString(qon::CreateGuid());
}

std::u16string GetParent(const std::u16string& path) {
  return std::u16string(qon::filesystem::GetParentPath(path));
}

bool OpenFolder(const std::u16string& path, windows::File& folder) {
  windows::FileData data;
  return OpenItself(path, kRights, kShareAll, folder, windows::FILE_FLAG_BACKUP_SEMANTICS) &&
         folder.GetData(data) && data.attributes & windows::FILE_ATTRIBUTE_DIRECTORY;
}

// Other services of the product may have made it, too.
bool IsOfService(const windows::File& entry) {
  windows::Sid owner;
  return windows::GetFileOwner(entry, owner) && !IsUsers(owner);
}

// Whoever owns an entry can take it away.
bool HasEntryOfService(const std::u16string& folder) {
  qon::FileFind search;
  for (auto found = qon::OpenFolderSearch(search, folder); found == qon::sOk;
       found = search.Next()) {
    windows::File entry;
    if (!qon::FileFind::IsDotOrDotDot(search.GetName()) &&
        OpenItself(qon::filesystem::Join(folder, search.GetName()), windows::READ_CONTROL,
                   kShareAll, entry, windows::FILE_FLAG_BACKUP_SEMANTICS) &&
        IsOfService(entry)) {
      return true;
    }
  }
  return false;
}

// A file, a link or an empty folder, never what is in one. Under another name first: whoever has an
// entry open keeps its name from being used again.
bool Remove(const std::u16string& path) {
  const std::u16string aside = AddGuid(path);
  windows::SetFileAttributes(path, windows::FILE_ATTRIBUTE_NORMAL);  // no longer read-only
  if (!windows::MoveFile(path, aside)) return false;
  if (windows::DeleteFile(aside) || windows::RemoveDirectory(aside)) return true;
  windows::MoveFile(aside, path);
  return false;
}

bool IsEmpty(const std::u16string& folder) {
  qon::FileFind search;
  auto found = qon::OpenFolderSearch(search, folder);
  while (found == qon::sOk && qon::FileFind::IsDotOrDotDot(search.GetName())) found = search.Next();
  return found == qon::sFalse;
}

// Who is logged on need not be among the users. Services keep what they had in a former folder
// that is no user's, or would have inherited.
windows::AccessList MakeAccessList(const std::u16string& path) {
  windows::AccessList list = GetAccessOfSystem(), former;
  for (const std::u16string_view readers : {windows::kUsers, windows::kInteractive}) {
    list.push_back({*windows::ConvertStringSidToSid(readers),
                    windows::GENERIC_READ | windows::GENERIC_EXECUTE, kAllBelow});
  }
  std::u16string nearest = path;
  windows::File folder;
  while (!(OpenFolder(nearest, folder) && IsOfService(folder)) && GetParent(nearest) != nearest) {
    nearest = GetParent(nearest);
  }
  windows::GetFileAccessList(folder, former);
  for (windows::AccessEntry& entry : former) {
    if (!(entry.flags & windows::CONTAINER_INHERIT_ACE)) continue;
    if (IsOfSystem(entry.user) || MayBeUser(entry.user)) continue;
    entry.flags &= ~windows::INHERIT_ONLY_ACE;
    list.push_back(std::move(entry));
  }
  return list;
}

// The folders above it that are missing come together with it: none of them is ever empty while
// users may write to it.
bool Create(const std::u16string& path, const windows::AccessList& list) {
  std::u16string missing = path;
  while (GetParent(missing) != missing &&
         qon::filesystem::CheckExists(GetParent(missing)) == qon::sFalse) {
    missing = GetParent(missing);
  }
  if (missing == path) return windows::CreateDirectory(path, list);
  const std::u16string made = AddGuid(missing);
  std::vector<std::u16string> above;
  for (std::size_t end = missing.size(); end < path.size(); end = path.find(u'\\', end + 1)) {
    above.push_back(made + path.substr(missing.size(), end - missing.size()));
  }
  const auto make = [](const std::u16string& folder) {
    return windows::CreateDirectory(folder, GetAccessOfSystem());
  };
  const auto open = [](const std::u16string& path) {
    windows::File folder;
    return OpenFolder(path, folder) && windows::InheritFileAccessList(folder);
  };
  if (std::all_of(above.begin(), above.end(), make) &&
      windows::CreateDirectory(made + path.substr(missing.size()), list) &&
      std::all_of(above.begin(), above.end(), open) && windows::MoveFile(made, missing)) {
    return true;
  }
  const std::uint32_t error = windows::GetLastError();
  RemoveEntry(made);
  return windows::Fail(error);
}

// Whoever could change the list may have left the service out, and others. A user's own folder gets
// that of a new one.
void TakeRightsToChange(const windows::File& folder, windows::AccessList list) {
  windows::AccessList former;
  if (!IsOfService(folder)) {
    windows::SetFileOwner(folder, *windows::ConvertStringSidToSid(windows::kLocalSystem));
  } else if (windows::GetFileAccessList(folder, former)) {
    list = GetAccessOfSystem();
    for (windows::AccessEntry& entry : former) {
      if (MayBeUser(entry.user)) {
        if (entry.mask & windows::GENERIC_ALL) entry.mask |= windows::GENERIC_READ;
        entry.mask &= ~windows::kRightsToChange;
      }
      if (entry.mask && !IsOfSystem(entry.user)) list.push_back(std::move(entry));
    }
  }
  windows::SetFileAccessList(folder, list, /*isProtected=*/true);
}

// For a folder that can't be exchanged, as somebody holds it open.
bool PutFileOfService(const std::u16string& folder) {
  windows::File file;
  return file.Open(AddGuid(qon::filesystem::Join(folder, u"keep")), windows::GENERIC_WRITE, 0,
                   windows::CREATE_NEW) &&
         qon::filesystem::CheckIsDirectory(folder) == qon::sOk;
}

}  // namespace

bool IsBelowProgramData(std::u16string path) {
  std::u16string above = windows::SHGetFolderPath(windows::CSIDL_COMMON_APPDATA) + u'\\';
  qon::filesystem::ToLowerInPlace(above);
  qon::filesystem::ToLowerInPlace(path);
  return above.size() > 1 && path.starts_with(above);
}

bool IsOwn(const windows::File& entry) { return IsOfService(entry) && !IsOpenToOthers(entry); }

void MakeOwnFile(const std::u16string& path) {
  windows::File file;
  windows::FileData data;
  if (OpenItself(path, kRights, kShareAll, file) && file.GetData(data) && data.links == 1 &&
      !IsOwn(file)) {
    windows::SetFileOwner(file, *windows::ConvertStringSidToSid(windows::kLocalSystem));
    windows::InheritFileAccessList(file);
  }
}

qon::result_t MakeOwnFolder(const std::u16string& path) {
  if (!qon::filesystem::IsAbsolutePath(path)) return qon::eInvalidPathName;
  constexpr int kMostAttempts = 100;  // somebody may put something there again and again
  for (int attempt = 0; attempt < kMostAttempts; ++attempt) {
    windows::File folder;
    const bool isThere = OpenFolder(path, folder);
    if (isThere && IsOwn(folder)) return qon::sOk;
    const windows::AccessList list = MakeAccessList(path);
    if (isThere) {
      // Who has it open may still make a link of it as long as nothing is in it.
      if (!IsEmpty(path) || !Remove(path)) {
        TakeRightsToChange(folder, list);
        const bool hasNoRights = IsOpenToOthers(folder);  // some drives know none
        if (hasNoRights || HasEntryOfService(path) || PutFileOfService(path)) return qon::sOk;
        continue;
      }
    } else if (qon::filesystem::CheckIsDirectory(path) == qon::sOk) {
      continue;  // there may be no handle or no memory for a moment
    } else if (qon::filesystem::CheckExists(path) == qon::sOk && !Remove(path)) {
      break;
    }
    if (Create(path, list)) return qon::sOk;
    if (windows::GetLastError() != windows::ERROR_ALREADY_EXISTS) break;
  }
  return qon::Win32ErrorToResult(windows::GetLastError());
}

bool TakeFromUser(const std::u16string& path, Links allowed) {
  windows::File entry;
  windows::FileData data;
  if (!entry.Open(path, kRights, kShareAll, windows::OPEN_EXISTING,
                  windows::FILE_FLAG_BACKUP_SEMANTICS | windows::FILE_FLAG_OPEN_REPARSE_POINT) ||
      !entry.GetData(data)) {
    return false;
  }
  const bool isLink = data.attributes & windows::FILE_ATTRIBUTE_REPARSE_POINT;
  const bool isFolder = !isLink && data.attributes & windows::FILE_ATTRIBUTE_DIRECTORY;
  if (IsOfService(entry) && (isFolder || (isLink && allowed == Links::kOfSystem))) return false;
  if ((!isFolder || IsEmpty(path)) && Remove(path)) return true;
  windows::SetFileOwner(entry, *windows::ConvertStringSidToSid(windows::kLocalSystem));
  windows::InheritFileAccessList(entry);
  return isFolder;
}

}  // namespace bl
