#include "qon/filesystem.h"

#include <array>
#include <random>

#include "platform/windows/folder_content.h"
#include "platform/windows/folders.h"
#include "platform/windows/last_error.h"
#include "platform/windows/text_case.h"
#include "qon/number_text.h"

namespace qon {
namespace {

result_t ToResult(bool success) {
  return success ? sOk : Win32ErrorToResult(windows::GetLastError());
}

constexpr std::uint32_t kFolderOrLink =
    windows::FILE_ATTRIBUTE_DIRECTORY | windows::FILE_ATTRIBUTE_REPARSE_POINT;

result_t CheckAttributes(std::u16string_view path, std::uint32_t expected) {
  std::uint32_t attributes;
  const result_t result = filesystem::GetFileAttributes(path, attributes);
  if (!QON_SUCCEEDED(result)) return result;
  return (attributes & kFolderOrLink) == expected ? sOk : sFalse;
}

std::u16string_view WithoutDevicePrefix(std::u16string_view path) {
  const bool hasPrefix = path.starts_with(u"\\\\?\\") || path.starts_with(u"\\\\.\\");
  return path.substr(hasPrefix ? 4 : 0);
}

bool SamePathUnit(char16_t a, char16_t b) {
  return a == b || (filesystem::IsSeparator(a) && filesystem::IsSeparator(b)) ||
         windows::ToUpper(a) == b || a == windows::ToUpper(b);
}

// Moves behind a number of names, and the separator after each.
std::size_t SkipNames(std::u16string_view path, std::size_t at, int count) {
  while (count-- > 0) at = std::min(path.find_first_of(u"\\/", at), path.size() - 1) + 1;
  return at;
}

// What no ".." leads out of, with the separator behind it.
std::size_t FindRootEnd(std::u16string_view path) {
  if (path.starts_with(u"\\\\")) {
    if (WithoutDevicePrefix(path) == path) return SkipNames(path, 2, 2);
    return SkipNames(path, 4, windows::EqualNoCase(path.substr(4, 4), u"UNC\\") ? 3 : 1);
  }
  if (path.size() > 2 && path[1] == u':' && filesystem::IsSeparator(path[2])) return 3;
  return filesystem::EndsWithSeparator(path.substr(0, 1));
}

// Without its last separator such a folder would be another thing: the drive or the volume itself,
// the drive's present folder, or nothing.
bool IsRootOfDevice(std::u16string_view folder) {
  const std::u16string_view name = WithoutDevicePrefix(folder);
  const bool isOneName = name.find_first_of(u"\\/") == name.size() - 1;
  const bool isDevice = name.size() != folder.size() || name.size() == 1;
  return isOneName && (isDevice || name[name.size() - 2] == u':');
}

}  // namespace

namespace filesystem {

bool IsAbsolutePath(std::u16string_view path) {
  if (path.starts_with(u"\\\\")) return true;
  const char16_t letter = path.empty() ? 0 : path[0] | 0x20;
  return path.size() > 2 && letter >= u'a' && letter <= u'z' && path[1] == u':' &&
         IsSeparator(path[2]);
}

std::size_t FindFolderPartEnd(std::u16string_view path) {
  const std::size_t separator = path.find_last_of(u"\\/");
  if (separator != path.npos) return separator + 1;
  return path.size() >= 2 && path[1] == u':' ? 2 : 0;
}

std::u16string_view GetParentPath(std::u16string_view path) {
  const std::u16string_view folder = path.substr(0, FindFolderPartEnd(path));
  const bool keepsEnd = !EndsWithSeparator(folder) || IsRootOfDevice(folder);
  return folder.substr(0, folder.size() - !keepsEnd);
}

void Append(std::u16string& path, std::u16string_view component) {
  if (component.empty()) return;
  if (!path.empty() && !IsSeparator(path.back())) path += u'\\';
  path += component;
}

std::u16string Join(std::u16string_view path, std::u16string_view component) {
  std::u16string result(path);
  Append(result, component);
  return result;
}

bool EndsWithSeparator(std::u16string_view path) {
  return !path.empty() && IsSeparator(path.back());
}

void SetTrailingPathSeparator(std::u16string& path, bool add) {
  if (path.empty() || EndsWithSeparator(path) == add) return;
  if (add) {
    const std::size_t last = path.find_last_of(u"\\/");
    path += last == path.npos ? u'\\' : path[last];
  } else {
    path.pop_back();
  }
}

void RemoveTrailingPathSeparators(std::u16string& path) {
  if (path.size() == 2 && path[1] == u':') return;
  const std::size_t rootEnd = FindRootEnd(path);
  std::u16string result = path.substr(0, rootEnd);
  if (EndsWithSeparator(result)) result.back() = u'\\';

  std::vector<std::u16string_view> names;
  for (std::size_t at = rootEnd; at < path.size();) {
    const std::size_t end = std::min(path.find_first_of(u"\\/", at), path.size());
    const auto name = std::u16string_view(path).substr(at, end - at);
    if (name == u".." && !names.empty()) {
      names.pop_back();
    } else if (name == u"..") {
      result += u"..\\";
    } else if (!name.empty() && name != u".") {
      names.push_back(name);
    }
    at = end + 1;
  }
  for (const std::u16string_view name : names) Append(result, name);
  path = std::move(result);
}

void ToLowerInPlace(std::u16string& path) {
  for (char16_t& unit : path) unit = unit == u'/' ? u'\\' : windows::ToLower(unit);
}

bool PathsEqual(std::u16string_view a, std::u16string_view b) {
  a = WithoutDevicePrefix(a);
  b = WithoutDevicePrefix(b);
  return std::equal(a.begin(), a.end(), b.begin(), b.end(), &SamePathUnit);
}

result_t GetFileAttributes(std::u16string_view path, std::uint32_t& attributes) {
  const std::uint32_t found = windows::GetFileAttributes(path);
  if (found == windows::INVALID_FILE_ATTRIBUTES) return ToResult(false);
  attributes = found;
  return sOk;
}

result_t CheckExists(std::u16string_view path) {
  std::uint32_t attributes;
  const result_t result = GetFileAttributes(path, attributes);
  return result == eFileNotFound || result == ePathNotFound ? sFalse : result;
}

result_t CheckIsDirectory(std::u16string_view path) {
  return CheckAttributes(path, windows::FILE_ATTRIBUTE_DIRECTORY);
}

result_t CheckIsDirectoryJunction(std::u16string_view path) {
  return CheckAttributes(path, kFolderOrLink);
}

result_t GetFileSize(std::u16string_view path, std::uint64_t& size) {
  windows::File file;
  const std::uint32_t share =
      windows::FILE_SHARE_READ | windows::FILE_SHARE_WRITE | windows::FILE_SHARE_DELETE;
  return ToResult(
      file.Open(path, 0, share, windows::OPEN_EXISTING, windows::FILE_FLAG_BACKUP_SEMANTICS) &&
      file.GetSize(size));
}

result_t CreateDirectory(std::u16string_view path) {
  return ToResult(windows::CreateDirectory(path));
}

result_t CreateDirectories(std::u16string_view path) {
  const auto isFolder = [&] {
    return CheckIsDirectory(path) == sOk || CheckIsDirectoryJunction(path) == sOk;
  };
  const result_t exists = CheckExists(path);
  if (exists == sOk) return isFolder() ? sOk : eInvalidPathName;
  if (!QON_SUCCEEDED(exists)) return exists;
  const std::u16string_view parent = GetParentPath(path);
  if (parent == path) return ePathNotFound;
  if (!parent.empty()) {
    const result_t result = CreateDirectories(parent);
    if (!QON_SUCCEEDED(result)) return result;
  }
  const result_t result = CreateDirectory(path);
  // Another thread may have been faster.
  return isFolder() ? sOk : result;
}

result_t DeleteFile(std::u16string_view path) { return ToResult(windows::DeleteFile(path)); }

result_t RemoveDirectory(std::u16string_view path) {
  return ToResult(windows::RemoveDirectory(path));
}

result_t RemoveAll(std::u16string_view path) {
  std::uint32_t attributes;
  const result_t result = GetFileAttributes(path, attributes);
  if (!QON_SUCCEEDED(result)) return result;
  if (attributes & windows::FILE_ATTRIBUTE_REPARSE_POINT) {
    const bool leadsToFolder = attributes & windows::FILE_ATTRIBUTE_DIRECTORY;
    return leadsToFolder ? RemoveDirectory(path) : DeleteFile(path);
  }
  if (!windows::RemoveFolderContent(path)) return ToResult(false);
  return RemoveDirectory(path);
}

result_t MoveFile(std::u16string_view from, std::u16string_view to) {
  return ToResult(windows::MoveFile(from, to));
}

result_t CopyFile(std::u16string_view from, std::u16string_view to, bool failIfExists) {
  return ToResult(windows::CopyFile(from, to, failIfExists));
}

std::u16string MakeTempFileName(std::u16string_view prefix) {
  std::random_device random;
  std::array<std::uint8_t, 16> id;
  for (std::uint8_t& byte : id) byte = static_cast<std::uint8_t>(random());
  return windows::GetTempPath().append(prefix).append(GuidToString(id));
}

}  // namespace filesystem

result_t File::Open(std::u16string_view path, std::uint32_t access, std::uint32_t disposition,
                    std::uint32_t attributes) {
  const std::uint32_t rights = (access & kRead ? windows::GENERIC_READ : 0) |
                               (access & kWrite ? windows::GENERIC_WRITE : 0) |
                               (access & kExecute ? windows::GENERIC_EXECUTE : 0);
  constexpr windows::Disposition kDispositions[] = {
      windows::OPEN_EXISTING, windows::CREATE_ALWAYS, windows::CREATE_NEW,
      windows::OPEN_ALWAYS,   windows::OPEN_EXISTING, windows::TRUNCATE_EXISTING};
  return ToResult(m_file.Open(path, rights, access >> 16 & 7,
                              kDispositions[disposition > 5 ? 0 : disposition], attributes & 1));
}

result_t File::Read(void* buffer, std::size_t size, std::size_t& read) {
  return ToResult(m_file.Read(buffer, size, read));
}

result_t File::Write(const void* data, std::size_t size) {
  return ToResult(m_file.Write(data, size));
}

result_t File::GetSize(std::uint64_t& size) const { return ToResult(m_file.GetSize(size)); }

result_t File::SetPosition(std::uint64_t position) {
  return ToResult(m_file.SetPosition(position));
}

}  // namespace qon
