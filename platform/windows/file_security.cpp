// Both stand in extended attributes of the native file: the owner as the text of his identifier, a
// list as "protected" or "open" and the identifier, the mask and the flags of each entry. What a
// file has inherited is worked out from its folders until one of them changes; then it is written
// down beside the list.
#include "platform/windows/file_security.h"

#include <sys/xattr.h>

#include <filesystem>
#include <sstream>

#include "platform/windows/last_error.h"
#include "platform/windows/machine_state.h"
#include "platform/windows/native_file.h"
#include "platform/windows/path.h"
#include "platform/windows/process_memory.h"
#include "platform/windows/text_case.h"
#include "qon/utf.h"

namespace windows {
namespace {

namespace fs = std::filesystem;

constexpr const char* kOwner = "user.owner";
constexpr const char* kAccess = "user.access";
constexpr const char* kInherited = "user.inherited";
constexpr const char* kLinkOwner = "trusted.owner";  // links can't have the others
// Matched against a path that starts at the folder of the drives, where drive C is the folder "C".
// The slash at the end leaves out C:\Users itself.
constexpr std::string_view kProfiles = "/C/Users/";

Sid GetSystem() { return *ConvertStringSidToSid(kLocalSystem); }

// Follows links, as getxattr does. An attribute that is missing or can't be read gives empty text,
// which callers take as "not set".
std::string ReadAttribute(const fs::path& file, const char* name) {
  std::string text(4096, '\0');
  const ssize_t size = getxattr(file.c_str(), name, text.data(), text.size());
  text.resize(std::max<ssize_t>(size, 0));
  return text;
}

bool WriteAttribute(const fs::path& file, const char* name, const std::string& text) {
  return setxattr(file.c_str(), name, text.data(), text.size(), 0) == 0 || FailOn(file);
}

std::string ToText(const Sid& sid) { return qon::ToUtf8(ConvertSidToStringSid(sid)); }

Sid ToSid(const std::string& text) {
  return ConvertStringSidToSid(qon::FromUtf8(text)).value_or(Sid());
}

// By this name the file itself is found, whoever renames it.
std::string PathOf(const File& file) {
  return "/proc/self/fd/" + std::to_string(file.Descriptor());
}

// Where an entry is, or would be made. Links lead on, also those that lead to nothing yet.
fs::path FollowLinks(fs::path path) {
  // Ends the walk when links lead in a circle.
  constexpr int kMostLinks = 40;
  std::error_code error;
  for (int links = 0; links < kMostLinks && fs::is_symlink(path, error); ++links) {
    // A relative target counts from the folder of the link; an absolute one replaces the whole
    // path, as operator/ does.
    path = path.parent_path() / fs::read_symlink(path, error);
  }
  // Only the folder has to exist. The last name is put back unresolved, so an entry that is yet to
  // be made also gets its real place.
  const fs::path folder = fs::canonical(path.parent_path(), error);
  return error ? path : folder / path.filename();
}

// The machine's drives are folders in it.
fs::path GetDrives() {
  std::error_code error;
  // Canonical because it is compared with paths that FollowLinks has made canonical; a link in the
  // root would otherwise spoil both the comparison and the relative path.
  return fs::canonical(GetDriveRoot(), error);
}

Sid FindAccount(const std::u16string& name) {
  LockedMachine machine;
  for (const auto& [sid, account] : machine->accounts) {
    if (EqualNoCase(account.name, name)) return sid;
  }
  return {};
}

// Goes by the place alone: C/Users/User/Desktop under the drives becomes "/C/Users/User/Desktop",
// the name is cut to "User", and the account of that name owns it. A profile folder without an
// account belongs to the system.
Sid GetDefaultOwner(const fs::path& file) {
  const std::string path = "/" + file.lexically_relative(GetDrives()).string();
  if (!path.starts_with(kProfiles)) return GetSystem();
  const std::string name = path.substr(kProfiles.size());
  const Sid owner = FindAccount(qon::FromUtf8(name.substr(0, name.find('/'))));
  return owner.empty() ? GetSystem() : owner;
}

Sid GetOwner(const fs::path& file) {
  const std::string owner = ReadAttribute(file, kOwner);
  return owner.empty() ? GetDefaultOwner(FollowLinks(file)) : ToSid(owner);
}

// Reads the link itself, not its target. Without the attribute the place of the link decides, so
// the path isn't followed here.
Sid GetLinkOwner(const fs::path& link) {
  std::string owner(256, '\0');
  const ssize_t size = lgetxattr(link.c_str(), kLinkOwner, owner.data(), owner.size());
  return size > 0 ? ToSid(owner.substr(0, size)) : GetDefaultOwner(link);
}

struct GrantedAccess {
  AccessList list;
  bool isProtected = false;  // takes nothing from the drive's own list
};

// Nothing means that no list was ever written, which differs from "open" without entries: an empty
// list that was kept still stops GetInherited from asking the folder. An entry reads like "S-1-5-4
// 2147483648 1", with mask and flags in decimal.
std::optional<GrantedAccess> ReadAccess(const fs::path& file, const char* attribute) {
  std::istringstream text(ReadAttribute(file, attribute));
  std::string kind, user;
  if (!(text >> kind)) return {};
  GrantedAccess access{{}, kind == "protected"};
  // The flags are read as a 32-bit number, since a stream would take a single character for a
  // std::uint8_t.
  for (std::uint32_t mask, flags; text >> user >> mask >> flags;) {
    access.list.push_back({ToSid(user), mask, static_cast<std::uint8_t>(flags)});
  }
  return access;
}

bool WriteAccess(const fs::path& file, const char* attribute, const GrantedAccess& access) {
  std::string text = access.isProtected ? "protected" : "open";
  for (const AccessEntry& entry : access.list) {
    text += "\n" + ToText(entry.user) + " " + std::to_string(entry.mask) + " " +
            std::to_string(entry.flags);
  }
  return WriteAttribute(file, attribute, text);
}

// This and GetInherited call each other, one folder higher each time, until a protected list, a
// kept inheritance or the folder of the drives ends the climb. The climb cuts names off the path,
// so links must have been followed before.
GrantedAccess GetWholeAccess(const fs::path& file);

// What a file gets from its folder when it is made. A folder also takes what is for files only, and
// hands it down.
GrantedAccess GetInherited(const fs::path& file) {
  // What was written down wins over the present folder; that is how a moved file keeps its rights.
  if (auto kept = ReadAccess(file, kInherited)) return std::move(*kept);
  if (file == GetDrives() || !file.has_relative_path()) return {};
  GrantedAccess access = GetWholeAccess(file.parent_path());
  std::error_code error;
  const bool isFolder = fs::is_directory(file, error);
  std::erase_if(access.list, [=](AccessEntry& entry) {
    // With OBJECT_INHERIT_ACE (1) alone, a subfolder keeps the entry as 1 | 8 = 9: not in force
    // there, but passed on. A file in that subfolder turns 9 back into 1, and there it counts. An
    // entry with neither inheritance flag goes no further than its own folder.
    const bool isMeant = entry.flags & (isFolder ? CONTAINER_INHERIT_ACE : OBJECT_INHERIT_ACE);
    const bool isPassedOn = isFolder && entry.flags & OBJECT_INHERIT_ACE;
    entry.flags = isMeant ? entry.flags & ~INHERIT_ONLY_ACE : entry.flags | INHERIT_ONLY_ACE;
    return !isMeant && !isPassedOn;
  });
  return access;
}

// Puts the file's own entries first and the inherited ones after them. A protected list stands
// alone.
GrantedAccess GetWholeAccess(const fs::path& file) {
  GrantedAccess access = ReadAccess(file, kAccess).value_or(GrantedAccess());
  if (access.isProtected) return access;
  const GrantedAccess inherited = GetInherited(file);
  access.list.insert(access.list.end(), inherited.list.begin(), inherited.list.end());
  // Protection comes down with the list: a file in a protected folder counts as protected too, and
  // MayRead relies on that.
  access.isProtected = inherited.isProtected;
  return access;
}

GrantedAccess GetAccess(const fs::path& named) { return GetWholeAccess(FollowLinks(named)); }

AccessList GetAccessList(const fs::path& file) { return GetAccess(file).list; }

// Writes down what the direct entries inherit. Deeper ones need nothing, as their climb ends at
// the entry that was written down. For a plain file there is nothing to go through.
void KeepRightsWithin(const std::string& folder) {
  std::error_code error;
  for (const fs::directory_entry& entry : fs::directory_iterator(FollowLinks(folder), error)) {
    KeepInherited(entry.path());
  }
}

bool SetAccessList(const std::string& file, const AccessList& list, bool isProtected) {
  if (!MayChange(file)) return Fail(ERROR_ACCESS_DENIED);
  // Has to come before the new list is written; afterwards the entries within would work out their
  // inheritance from the new list.
  KeepRightsWithin(file);
  return WriteAccess(file, kAccess, {list, isProtected});
}

// Who is at the machine is among these, too.
bool IsAmong(const Sid& user, const Sid& entry) {
  const std::u16string group = ConvertSidToStringSid(entry);
  // The user is taken to be in these three groups without a look at his account. An entry for
  // another group matches only if its identifier equals his own.
  return user == entry || group == kEveryone || group == kInteractive || group == kUsers;
}

// Whether the user for whom the thread acts has one of these rights.
bool HasOneOf(std::uint32_t rights, const fs::path& native) {
  const std::optional<Token> token = OpenThreadToken();
  // A thread that acts for nobody is the service itself, which may do everything.
  if (!token || token->user == GetSystem()) return true;
  // The owner passes whatever the list says, even an empty protected one.
  if (GetOwner(native) == token->user) return true;
  const AccessList list = GetAccessList(native);
  return std::any_of(list.begin(), list.end(), [&](const AccessEntry& entry) {
    // One of the rights is enough. Entries that are only there to be inherited don't count for the
    // folder that carries them.
    return entry.mask & rights && !(entry.flags & INHERIT_ONLY_ACE) &&
           IsAmong(token->user, entry.user);
  });
}

bool IsOpenFor(std::uint32_t access, const File& file) {
  if (!file.IsOpen()) return Fail(ERROR_INVALID_HANDLE);
  return file.Allows(access) || Fail(ERROR_ACCESS_DENIED);
}

bool IsNativeFile(const std::string& native) {
  if (native.empty()) return false;
  std::error_code error;
  return fs::exists(native, error) || FailOn(native);
}

}  // namespace

// Has to run before the entry moves or its folder's list changes, because GetInherited looks at
// the folder as it is now. What was kept earlier stays, so a second call changes nothing. Links
// are passed over, as they can't carry this attribute.
void KeepInherited(const std::string& native) {
  std::error_code error;
  if (fs::is_symlink(native, error) || ReadAccess(native, kInherited)) return;
  WriteAccess(native, kInherited, GetInherited(FollowLinks(native)));
}

bool MayChange(const std::string& native) { return HasOneOf(kRightsToChange, native); }

bool MayWriteAttributes(const std::string& native) {
  return HasOneOf(GENERIC_ALL | GENERIC_WRITE | FILE_WRITE_ATTRIBUTES, native);
}

// Either the entry or its folder may give leave. A link is judged by its target in the first
// check, so a user removes a link to a system file from his own folder by the second.
bool MayRemove(const std::string& native) {
  constexpr std::uint32_t kDeleteEntries = 0x40;
  return HasOneOf(GENERIC_ALL | DELETE, native) ||
         HasOneOf(GENERIC_ALL | kDeleteEntries, fs::path(native).parent_path()) ||
         Fail(ERROR_ACCESS_DENIED);
}

// Unless the list is protected, reading is open to everybody. With a protected list, one entry for
// the user that is in force suffices, whatever its mask. No error is set here.
bool MayRead(const std::string& native) {
  const std::optional<Token> token = OpenThreadToken();
  if (!token || token->user == GetSystem() || GetOwner(native) == token->user) return true;
  const auto [list, isProtected] = GetAccess(native);
  return !isProtected || std::any_of(list.begin(), list.end(), [&](const AccessEntry& entry) {
    return !(entry.flags & INHERIT_ONLY_ACE) && IsAmong(token->user, entry.user);
  });
}

bool MayChangeFolderOf(const std::string& native) {
  // A missing folder refuses nobody: the call finds out by itself.
  const fs::path folder = fs::path(native).parent_path();
  std::error_code error;
  return MayChange(folder) || !fs::exists(folder, error) || Fail(ERROR_ACCESS_DENIED);
}

void BelongToThreadUser(const std::string& native) {
  const std::optional<Token> token = OpenThreadToken();
  // Outside the profiles the system is the default owner, so a file that the service makes there
  // needs no attribute.
  const bool isPlain = !token && native.find(kProfiles) == native.npos;
  if (isPlain) return;  // most files are, and many are made
  const Sid user = token ? token->user : GetSystem();
  // Written only where the place would name somebody else: a file of the service in a user's
  // profile, or one that a user makes in C:\Windows\Temp.
  if (user != GetDefaultOwner(FollowLinks(native))) WriteAttribute(native, kOwner, ToText(user));
}

// Unlike SetAccessList this asks for no right and keeps nothing for entries within, so it suits an
// entry that holds nothing yet.
bool GiveAccess(const std::string& native, const AccessList& list) {
  return WriteAccess(native, kAccess, {list, /*isProtected=*/true});
}

// Marks the link itself. If that fails, GetLinkOwner falls back on the owner that the place
// suggests.
void GiveLink(const std::string& native, const Sid& owner) {
  const std::string text = ToText(owner);
  lsetxattr(native.c_str(), kLinkOwner, text.data(), text.size(), 0);
}

bool GetFileOwner(std::u16string_view path, Sid& owner) {
  const std::string native = NativePath(path);
  if (!IsNativeFile(native)) return false;
  owner = GetOwner(native);
  return true;
}

bool GetFileOwner(const File& file, Sid& owner) {
  if (!IsOpenFor(READ_CONTROL, file)) return false;
  std::error_code error;
  const fs::path native = fs::read_symlink(PathOf(file), error);
  // An open link needs its own way, because GetOwner would follow it and name the owner of the
  // target.
  owner = fs::is_symlink(native, error) ? GetLinkOwner(native) : GetOwner(PathOf(file));
  return true;
}

bool SetFileOwner(std::u16string_view path, const Sid& owner) {
  const std::string native = NativePath(path);
  return IsNativeFile(native) && WriteAttribute(native, kOwner, ToText(owner));
}

bool SetFileOwner(const File& file, const Sid& owner) {
  if (!IsOpenFor(WRITE_OWNER, file)) return false;
  // Whoever opened the file for WRITE_OWNER may make himself the owner; naming somebody else also
  // takes the privilege.
  if (owner != GetThreadUser() && !HasPrivilege(u"SeRestorePrivilege")) {
    return Fail(ERROR_INVALID_OWNER);
  }
  return WriteAttribute(PathOf(file), kOwner, ToText(owner));
}

bool GetFileAccessList(std::u16string_view path, AccessList& list) {
  const std::string native = NativePath(path);
  if (!IsNativeFile(native)) return false;
  list = GetAccessList(native);
  return true;
}

bool GetFileAccessList(const File& file, AccessList& list) {
  if (!IsOpenFor(READ_CONTROL, file)) return false;
  list = GetAccessList(PathOf(file));
  return true;
}

bool SetFileAccessList(std::u16string_view path, const AccessList& list, bool isProtected) {
  const std::string native = NativePath(path);
  if (!IsNativeFile(native)) return false;
  RecordCall("SetFileAccessList", path);
  return SetAccessList(native, list, isProtected);
}

bool SetFileAccessList(const File& file, const AccessList& list, bool isProtected) {
  if (!IsOpenFor(WRITE_DAC, file)) return false;
  std::error_code error;
  const fs::path native = fs::read_symlink(PathOf(file), error);
  // The record gets the file's present name, while the change goes through the descriptor, so a
  // rename in between can't lead it elsewhere.
  RecordCall("SetFileAccessList", WindowsPath(native.string()));
  return SetAccessList(PathOf(file), list, isProtected);
}

bool InheritFileAccessList(const File& file) {
  if (!IsOpenFor(WRITE_DAC, file)) return false;
  const std::string native = PathOf(file);
  KeepRightsWithin(native);
  // Without its own list and the kept one, the next reading climbs to the present folder again. An
  // attribute that isn't there is no failure here.
  removexattr(native.c_str(), kAccess);
  removexattr(native.c_str(), kInherited);
  return true;
}

}  // namespace windows
