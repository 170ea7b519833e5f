/*
 * Turns Windows paths into native ones below the drive root, and back. Parse splits a path into a
 * root and names, and Join makes a full path of them. NativePath goes on from the same parts: it
 * redirects system folders, asks FindRefusal about the result, and has FindNative match the
 * spelling on disk. The drive root and the current directory are shared by all threads behind one
 * mutex, and the getters hand out copies.
 */
#include "platform/windows/path.h"

#include <dirent.h>
#include <sys/stat.h>

#include <cstdlib>
#include <mutex>
#include <vector>

#include "platform/windows/fs_redirection.h"
#include "platform/windows/last_error.h"
#include "platform/windows/machine_state.h"
#include "platform/windows/text_case.h"
#include "qon/utf.h"

namespace windows {
namespace {

// The current directory must be absolute or literal, because Parse calls itself on it and would
// not come to an end with a relative one.
struct Location {
  std::mutex lock;
  std::string driveRoot;
  std::u16string currentDirectory = u"C:\\";
};

Location& TheLocation() {
  // Not deleted, so that it can still be used while other static objects are destroyed. The
  // environment is read once, at the first use.
  static auto* location = [] {
    auto* made = new Location;
    if (const char* root = std::getenv("WUD_DRIVE_ROOT")) made->driveRoot = root;
    return made;
  }();
  return *location;
}

// "C:\a\b" is the root "C:" and the names "a" and "b"; "\\server\share\a" has the root
// "\\server\share".
struct Parts {
  // Has no separator at its end; Join adds one when no names follow. The names are views of the
  // parsed text, which must outlive them.
  std::u16string root;
  std::vector<std::u16string_view> names;
};

bool IsSeparator(char16_t c) { return c == u'\\' || c == u'/'; }

bool IsLetter(char16_t c) { return (c >= u'a' && c <= u'z') || (c >= u'A' && c <= u'Z'); }

bool HasDrive(std::u16string_view path) {
  return path.size() >= 2 && IsLetter(path[0]) && path[1] == u':';
}

// Takes the text up to the next separator, and the separator.
std::u16string_view TakeName(std::u16string_view& rest, bool literal) {
  // In a literal path "/" is no separator. It stays in the name, which IsValidName then refuses.
  const std::size_t end = std::min(rest.find_first_of(literal ? u"\\" : u"\\/"), rest.size());
  const std::u16string_view name = rest.substr(0, end);
  rest.remove_prefix(std::min(end + 1, rest.size()));
  return name;
}

// Windows drops dots and spaces at the end of a name.
std::u16string_view WithoutTail(std::u16string_view name) {
  while (!name.empty() && (name.back() == u'.' || name.back() == u' ')) name.remove_suffix(1);
  return name;
}

bool IsValidName(std::u16string_view name) {
  // A name can also be empty because WithoutTail took all of it, as with "...".
  if (name.empty() || name == u"." || name == u"..") return false;
  return std::none_of(name.begin(), name.end(), [](char16_t c) {
    return c < 0x20 || std::u16string_view(u"<>:\"/\\|?*").find(c) != std::u16string_view::npos;
  });
}

// Adds the names of `rest` to a path; "." and ".." are names of their own in a literal path, and no
// file has them.
bool AddNames(std::u16string_view rest, bool literal, Parts& parts) {
  while (!rest.empty()) {
    std::u16string_view name = TakeName(rest, literal);
    if (!literal) {
      if (name.empty() || name == u".") continue;
      if (name == u"..") {
        // At the root there is nothing to take away: "C:\..\a" is "C:\a".
        if (!parts.names.empty()) parts.names.pop_back();
        continue;
      }
      name = WithoutTail(name);
    } else if (name.empty() && rest.empty()) {
      // One surplus backslash is let pass at the end of a literal path. In the middle it makes an
      // empty name, which is refused.
      break;
    }
    if (!IsValidName(name)) return false;
    parts.names.push_back(name);
  }
  return true;
}

bool TakeShare(std::u16string_view rest, bool literal, Parts& parts) {
  // The server has to be taken first, since each call shortens the rest. Without a share, as in
  // "\\server", the second name is empty and the path fails.
  const std::u16string_view server = TakeName(rest, literal), share = TakeName(rest, literal);
  if (!IsValidName(server) || !IsValidName(share)) return false;
  parts.root = u"\\\\" + std::u16string(server) + u"\\" + std::u16string(share);
  return AddNames(rest, literal, parts);
}

bool TakeDrive(std::u16string_view path, bool literal, Parts& parts) {
  // The capital letter is what Redirect compares with and what names the drive's folder below the
  // root.
  parts.root = {ToUpper(path[0]), u':'};
  // Removes "C:\" or just "C:". A path such as "D:a" thus starts at the root of D:, as no current
  // directory is kept for each drive.
  path.remove_prefix(path.size() > 2 && IsSeparator(path[2]) ? 3 : 2);
  return AddNames(path, literal, parts);
}

bool StartsWithNoCase(std::u16string_view text, std::u16string_view start) {
  return EqualNoCase(text.substr(0, start.size()), start);
}

// `current` must outlive the parts: a relative path keeps names of it.
bool Parse(std::u16string_view path, const std::u16string& current, Parts& parts) {
  if (path.starts_with(u"\\\\?\\")) {
    path.remove_prefix(4);
    if (StartsWithNoCase(path, u"UNC\\")) return TakeShare(path.substr(4), true, parts);
    return HasDrive(path) && (path.size() == 2 || path[2] == u'\\') && TakeDrive(path, true, parts);
  }
  // Must follow the test for the literal prefix, which begins with two separators as well.
  // "\\.\name" fails here, because "." is no valid server.
  if (path.size() >= 2 && IsSeparator(path[0]) && IsSeparator(path[1])) {
    return TakeShare(path.substr(2), false, parts);
  }
  if (path.empty()) return false;
  const bool isAbsolute = HasDrive(path) && path.size() > 2 && IsSeparator(path[2]);
  if (isAbsolute) return TakeDrive(path, false, parts);
  // The rest is relative: to the current directory, to its root, or to another drive's root.
  if (!Parse(current, current, parts)) return false;
  // With the current directory "C:\b", "\a" is "C:\a", "C:a" is "C:\b\a" and "D:a" is "D:\a". On a
  // share "\a" keeps the server and the share.
  if (IsSeparator(path[0])) {
    parts.names.clear();
  } else if (HasDrive(path)) {
    if (!StartsWithNoCase(parts.root, path.substr(0, 2))) return TakeDrive(path, false, parts = {});
    path.remove_prefix(2);
  }
  return AddNames(path, false, parts);
}

std::u16string Join(const Parts& parts) {
  std::u16string path = parts.root;
  if (parts.names.empty()) path += u'\\';
  for (const std::u16string_view name : parts.names) path.append(u"\\").append(name);
  return path;
}

// The folders of "System32" that 32-bit processes share with the others.
bool IsSharedBySystems(const std::vector<std::u16string_view>& names) {
  if (names.size() < 3) return false;
  // Of "drivers" only "etc" is shared, so "drivers" alone and its other entries are redirected.
  if (EqualNoCase(names[2], u"drivers")) return names.size() > 3 && EqualNoCase(names[3], u"etc");
  constexpr std::u16string_view kShared[] = {u"catroot", u"catroot2", u"driverstore", u"logfiles",
                                             u"spool"};
  return std::any_of(std::begin(kShared), std::end(kShared),
                     [&](std::u16string_view name) { return EqualNoCase(names[2], name); });
}

// What a 32-bit process of a 64-bit machine finds in the place of the system's folder. By the name
// of "Sysnative", which is no folder of its own, it gets the folder itself.
void Redirect(Parts& parts) {
  std::vector<std::u16string_view>& names = parts.names;
  if (names.size() < 2 || parts.root != u"C:" || !EqualNoCase(names[0], u"Windows")) return;
  const bool isSystem = EqualNoCase(names[1], u"System32") && !IsSharedBySystems(names);
  const bool isAlias = EqualNoCase(names[1], u"Sysnative");
  // Both names are literals, so the view stays valid. Without redirection "Sysnative" is kept as
  // an ordinary name.
  if ((isSystem || isAlias) && IsFsRedirected()) names[1] = isAlias ? u"System32" : u"SysWOW64";
}

bool Exists(const std::string& nativePath) {
  struct stat status;
  return lstat(nativePath.c_str(), &status) == 0;
}

// The entry's own spelling, or the given one when there is no such entry.
std::string FindEntry(const std::string& folder, std::u16string_view name) {
  const std::string spelled = qon::ToUtf8(name);
  // The exact spelling goes first, since a native folder can hold two entries that differ only in
  // case.
  if (Exists(folder + "/" + spelled)) return spelled;
  const std::unique_ptr<DIR, int (*)(DIR*)> entries(opendir(folder.c_str()), closedir);
  while (const dirent* entry = entries ? readdir(entries.get()) : nullptr) {
    // Entries whose names are not valid UTF-8 are passed over.
    const auto found = qon::TryFromUtf8(entry->d_name);
    if (found && EqualNoCase(*found, name)) return entry->d_name;
  }
  return spelled;
}

std::string FindNative(std::string path, const std::vector<std::u16string_view>& names) {
  std::string asSpelled = path;
  for (const std::u16string_view name : names) asSpelled += "/" + qon::ToUtf8(name);
  // Saves reading the folders when the whole path is spelled as on disk. Otherwise each name is
  // looked up in the folder found so far, and names that aren't found keep the given spelling.
  if (Exists(asSpelled)) return asSpelled;
  for (const std::u16string_view name : names) path += "/" + FindEntry(path, name);
  return path;
}

}  // namespace

std::string NativePath(std::u16string_view path) {
  const std::u16string current = GetCurrentDirectory();
  const std::string root = GetDriveRoot();
  Parts parts;
  if (!Parse(path, current, parts)) {
    return Fail(path.empty() ? ERROR_PATH_NOT_FOUND : ERROR_INVALID_NAME, "");
  }
  if (root.empty()) return Fail(ERROR_PATH_NOT_FOUND, "");
  Redirect(parts);
  // Refusals go by the path after redirection, so one for "System32" doesn't meet a 32-bit process
  // that was sent to "SysWOW64".
  if (const std::uint32_t error = FindRefusal(LockedMachine()->fileErrors, Join(parts))) {
    return Fail(error, "");
  }
  std::vector<std::u16string_view> names;
  std::u16string_view top = parts.root;
  if (top[0] == u'\\') {
    top.remove_prefix(2);
    // Braces are evaluated from left to right, so the last `top` is what TakeName has left:
    // "\\server\share" becomes "UNC", "server" and "share".
    names = {u"UNC", TakeName(top, true), top};
  } else {
    names = {top.substr(0, 1)};
  }
  names.insert(names.end(), parts.names.begin(), parts.names.end());
  return FindNative(root, names);
}

std::u16string WindowsPath(std::string_view nativePath) {
  const std::string root = GetDriveRoot() + "/";
  // A size of 1 is the added slash alone: no drive root is set.
  if (root.size() == 1 || !nativePath.starts_with(root)) return {};
  auto path = qon::TryFromUtf8(nativePath.substr(root.size()));
  if (!path) return {};
  std::replace(path->begin(), path->end(), u'/', u'\\');
  if (path->starts_with(u"UNC\\")) return u"\\\\" + path->substr(4);
  // "C" becomes "C:\", and "C\a" becomes "C:\a". A longer first name, as in "CD\a", is no drive
  // and gives an empty path.
  if (path->size() == 1) return *path + u":\\";
  return (*path)[1] == u'\\' ? path->insert(1, u":") : std::u16string();
}

std::u16string GetFullPathName(std::u16string_view path) {
  if (path.starts_with(u"\\\\?\\")) return std::u16string(path);
  const std::u16string current = GetCurrentDirectory();
  Parts parts;
  if (!Parse(path, current, parts)) return Fail(ERROR_INVALID_NAME, u"");
  return Join(parts);
}

std::u16string GetCurrentDirectory() {
  Location& location = TheLocation();
  std::scoped_lock lock(location.lock);
  return location.currentDirectory;
}

bool SetCurrentDirectory(std::u16string_view path) {
  std::u16string full = GetFullPathName(path);
  if (full.empty()) return false;
  struct stat status;
  // A path that NativePath refuses comes back empty, and stat fails on that too.
  if (stat(NativePath(full).c_str(), &status) != 0 || !S_ISDIR(status.st_mode)) {
    return Fail(ERROR_PATH_NOT_FOUND);
  }
  // Locked only now, because GetFullPathName and NativePath take the same mutex through the
  // getters, and it isn't recursive.
  Location& location = TheLocation();
  std::scoped_lock lock(location.lock);
  location.currentDirectory = std::move(full);
  return true;
}

std::string GetDriveRoot() {
  Location& location = TheLocation();
  std::scoped_lock lock(location.lock);
  return location.driveRoot;
}

void SetDriveRoot(std::string nativePath) {
  Location& location = TheLocation();
  std::scoped_lock lock(location.lock);
  location.driveRoot = std::move(nativePath);
  // The old directory need not exist below the new root.
  location.currentDirectory = u"C:\\";
}

}  // namespace windows
