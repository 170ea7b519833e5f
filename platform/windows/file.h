// Files and folders by their Windows paths, with the sharing rules of Windows. A call that fails
// leaves its reason in the last error.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/windows/security.h"

namespace windows {

inline constexpr std::uint32_t FILE_ATTRIBUTE_READONLY = 0x1;
inline constexpr std::uint32_t FILE_ATTRIBUTE_HIDDEN = 0x2;
inline constexpr std::uint32_t FILE_ATTRIBUTE_SYSTEM = 0x4;
inline constexpr std::uint32_t FILE_ATTRIBUTE_DIRECTORY = 0x10;
inline constexpr std::uint32_t FILE_ATTRIBUTE_ARCHIVE = 0x20;
inline constexpr std::uint32_t FILE_ATTRIBUTE_NORMAL = 0x80;
inline constexpr std::uint32_t FILE_ATTRIBUTE_REPARSE_POINT = 0x400;  // a symbolic link here
inline constexpr std::uint32_t INVALID_FILE_ATTRIBUTES = 0xFFFFFFFF;

// What a folder knows of an entry. Times are file times; creation is never later than the last
// write.
struct EntryData {
  std::u16string name;  // set by searches only
  std::uint32_t attributes = 0;
  std::uint64_t size = 0;
  std::uint64_t creationTime = 0;
  std::uint64_t lastAccessTime = 0;
  std::uint64_t lastWriteTime = 0;
};

// What only the entry itself tells.
struct FileData : EntryData {
  std::uint32_t volumeSerialNumber = 0;
  std::uint64_t fileIndex = 0;
  std::uint32_t links = 0;
};

std::uint32_t GetFileAttributes(std::u16string_view path);
// Of these only "read only" is kept.
bool SetFileAttributes(std::u16string_view path, std::uint32_t attributes);
// Opens the entry to ask it, a link itself; a File that is open looks at what the link leads to.
// That takes no right to the content, and nobody who holds the file open minds.
bool GetFileData(std::u16string_view path, FileData& data);

bool CreateDirectory(std::u16string_view path);
// With this list from the moment on at which it is there, and nothing inherited.
bool CreateDirectory(std::u16string_view path, const AccessList& list);
// Removes an empty folder, or a link to a folder.
bool RemoveDirectory(std::u16string_view path);
bool DeleteFile(std::u16string_view path);
bool MoveFile(std::u16string_view from, std::u16string_view to, bool replace = false);
// Writes into the target itself, which is gone if that fails, and doesn't flush it.
bool CopyFile(std::u16string_view from, std::u16string_view to, bool failIfExists = false);

// The entries that match a pattern such as "C:\Data\*.xml", ordered by name; "." and ".." are first
// and match "*". Of a file that is open for writing a folder knows the size and times of when it
// was last closed, and of a new one no size; ask the file itself where that matters. What other
// processes write counts as closed here.
class FileSearch {
 public:
  bool FindFirst(std::u16string_view pattern, EntryData& data);
  // Leaves ERROR_NO_MORE_FILES at the end.
  bool FindNext(EntryData& data);
  bool Close();

 private:
  bool m_open = false;
  std::string m_folder;
  std::vector<std::string> m_names;  // the next one last
};

inline constexpr std::uint32_t GENERIC_READ = 0x80000000;
inline constexpr std::uint32_t GENERIC_WRITE = 0x40000000;
inline constexpr std::uint32_t GENERIC_EXECUTE = 0x20000000;
inline constexpr std::uint32_t DELETE = 0x10000;
inline constexpr std::uint32_t FILE_WRITE_ATTRIBUTES = 0x100;

inline constexpr std::uint32_t FILE_SHARE_READ = 1;
inline constexpr std::uint32_t FILE_SHARE_WRITE = 2;
inline constexpr std::uint32_t FILE_SHARE_DELETE = 4;

enum Disposition : std::uint32_t {
  CREATE_NEW = 1,
  CREATE_ALWAYS = 2,
  OPEN_EXISTING = 3,
  OPEN_ALWAYS = 4,
  TRUNCATE_EXISTING = 5,
};

// Without it folders are refused.
inline constexpr std::uint32_t FILE_FLAG_BACKUP_SEMANTICS = 0x02000000;

// An open file. Whether two may be open at once is decided by their access and share modes among
// the files of this process; other processes are kept out of a file that is opened without sharing.
class File {
 public:
  File() = default;
  File(File&& other) noexcept { *this = std::move(other); }
  File& operator=(File&& other) noexcept;
  ~File() { Close(); }

  bool Open(std::u16string_view path, std::uint32_t access, std::uint32_t share,
            Disposition disposition, std::uint32_t flags = 0);
  void Close();
  bool IsOpen() const { return m_descriptor >= 0; }
  // Whether it was opened for that, such as READ_CONTROL.
  bool Allows(std::uint32_t access) const;
  // For libraries that work on native descriptors; it stays the file's own.
  int Descriptor() const { return m_descriptor; }

  // `read` is less than `size` only at the end of the file.
  bool Read(void* buffer, std::size_t size, std::size_t& read);
  bool Write(const void* data, std::size_t size);
  bool GetData(FileData& data) const;
  bool GetSize(std::uint64_t& size) const;
  // From the start of the file.
  bool SetPosition(std::uint64_t position);
  bool GetPosition(std::uint64_t& position) const;
  // Ends the file at the present position.
  bool SetEnd();
  // Waits until what was written is on the disk.
  bool Flush();

 private:
  int m_descriptor = -1;
  std::uint32_t m_access = 0;
  std::uint64_t m_sharing = 0;
};

// Nothing for a file that cannot be read or is larger than `maximum` (ERROR_MORE_DATA).
std::optional<std::string> ReadWholeFile(std::u16string_view path, std::uint64_t maximum = ~0ull);
// Writes beside the file, flushes and renames, so that a reader, or whoever comes after a crash or
// a power cut, finds the old content or the whole new one.
bool WriteFileAtomically(std::u16string_view path, std::string_view content);

// Creates an empty file whose name begins with up to three characters of `prefix`, and gives its
// path; empty on failure.
std::u16string GetTempFileName(std::u16string_view folder, std::u16string_view prefix);

inline constexpr std::uint32_t DRIVE_NO_ROOT_DIR = 1;
inline constexpr std::uint32_t DRIVE_REMOVABLE = 2;
inline constexpr std::uint32_t DRIVE_FIXED = 3;
inline constexpr std::uint32_t DRIVE_REMOTE = 4;
inline constexpr std::uint32_t DRIVE_CDROM = 5;

std::uint32_t GetDriveType(std::u16string_view path);
bool GetDiskFreeSpace(std::u16string_view path, std::uint64_t& freeBytes);

}  // namespace windows
