// Files and folders by their Windows paths. Operations answer 0 or the Win32 error as a result
// code; tests answer 1 for "no".
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "platform/windows/file.h"
#include "qon/result.h"

namespace qon::filesystem {

inline bool IsSeparator(char16_t c) { return c == u'\\' || c == u'/'; }

// A UNC path, or a drive letter with its colon and a separator.
bool IsAbsolutePath(std::u16string_view path);
// The position behind the last separator, or behind a leading "C:", where the last name begins.
std::size_t FindFolderPartEnd(std::u16string_view path);
// The folder part without its last separator, which only stays in a root: "C:\", "\\?\C:\", "\".
std::u16string_view GetParentPath(std::u16string_view path);
// Puts one backslash between the two, unless the path is empty or ends with a separator. An empty
// component changes nothing.
void Append(std::u16string& path, std::u16string_view component);
std::u16string Join(std::u16string_view path, std::u16string_view component);
bool EndsWithSeparator(std::u16string_view path);
// Adds a separator of the kind that the path has last, or takes one away. An empty path stays.
void SetTrailingPathSeparator(std::u16string& path, bool add);
// Takes out empty names, "." and, with the names before them, "..". Only its text is looked at, so
// that ".." which leads out of the path stays. Separators become backslashes; one at the end is
// kept behind a root: "C:\", "\\server\share\".
void RemoveTrailingPathSeparators(std::u16string& path);
// Lower case and backslashes: one form for a path that may be written in several ways.
void ToLowerInPlace(std::u16string& path);
// Whatever the case and the kind of the separators, and with or without the prefix "\\?\" or
// "\\.\". The paths are compared as they are written.
bool PathsEqual(std::u16string_view a, std::u16string_view b);

result_t GetFileAttributes(std::u16string_view path, std::uint32_t& attributes);
result_t CheckExists(std::u16string_view path);
// A link to a folder is no folder here; it is a junction.
result_t CheckIsDirectory(std::u16string_view path);
result_t CheckIsDirectoryJunction(std::u16string_view path);
// Of files that others hold open, and of folders, too.
result_t GetFileSize(std::u16string_view path, std::uint64_t& size);

result_t CreateDirectory(std::u16string_view path);
// With every missing folder above it. An existing folder is as good as a new one; an existing file
// is an invalid path name.
result_t CreateDirectories(std::u16string_view path);
result_t DeleteFile(std::u16string_view path);
result_t RemoveDirectory(std::u16string_view path);
// Removes a folder with all that is in it. A link is removed as a link, wherever it stands: what it
// leads to stays. What cannot be removed makes the folder stay, and its removal fail.
result_t RemoveAll(std::u16string_view path);
// Replaces nothing.
result_t MoveFile(std::u16string_view from, std::u16string_view to);
result_t CopyFile(std::u16string_view from, std::u16string_view to, bool failIfExists);

// A name in the temporary folder that no file has yet.
std::u16string MakeTempFileName(std::u16string_view prefix = {});

}  // namespace qon::filesystem

namespace qon {

// One open file. Access and share modes are one word; the dispositions are the framework's.
class File {
 public:
  enum Access : std::uint32_t {
    kRead = 1,
    kWrite = 2,
    kExecute = 4,
    kShareRead = 0x10000,
    kShareWrite = 0x20000,
    kShareDelete = 0x40000,
  };
  enum Disposition : std::uint32_t {
    kCreateAlways = 1,
    kCreateNew = 2,
    kOpenAlways = 3,
    kOpenExisting = 4,  // and any other number
    kTruncateExisting = 5,
  };

  result_t Open(std::u16string_view path, std::uint32_t access, std::uint32_t disposition,
                std::uint32_t attributes = 0);
  // Reads 0 bytes at the end.
  result_t Read(void* buffer, std::size_t size, std::size_t& read);
  result_t Write(const void* data, std::size_t size);
  result_t GetSize(std::uint64_t& size) const;
  // From the start of the file.
  result_t SetPosition(std::uint64_t position);
  void Close() { m_file.Close(); }

 private:
  windows::File m_file;
};

}  // namespace qon
