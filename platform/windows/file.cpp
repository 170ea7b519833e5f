/*
 * Carries out Windows file operations on the host's POSIX file system. Paths are first turned into
 * native names, then rights and sharing are checked, and then the system call is made. Share modes
 * live in one locked table of the files this process has open: File::Open enters a file,
 * File::Close takes it out, and removing, replacing and listing files consult it. Failures are
 * reported as false or an empty value, mostly with the reason as last error. Drive types and free
 * space can be overridden through the functions of DriveRoot.
 */
#include "platform/windows/file.h"

#include <dirent.h>
#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <sys/sysmacros.h>
#include <unistd.h>

#include <cerrno>
#include <map>
#include <mutex>
#include <tuple>

#include "platform/testing/drive_root.h"
#include "platform/windows/last_error.h"
#include "platform/windows/machine_state.h"
#include "platform/windows/native_file.h"
#include "platform/windows/path.h"
#include "platform/windows/reparse_point.h"
#include "platform/windows/security.h"
#include "platform/windows/text_case.h"
#include "qon/utf.h"

namespace windows {
namespace {

constexpr std::uint64_t kUnixEpoch = 116444736000000000;

std::string ParentOf(const std::string& native) { return native.substr(0, native.rfind('/')); }

// Looks at the entry itself, so a link whose target is gone still exists.
bool Exists(const std::string& native) {
  struct stat status;
  return lstat(native.c_str(), &status) == 0;
}

bool GetStatus(const std::string& native, struct stat& status) {
  // With an empty name the last error stays as it stands.
  if (native.empty()) return false;
  return lstat(native.c_str(), &status) == 0 || FailOn(native);
}

// Follows links: a link to a folder counts as one, a link to nothing does not.
bool LeadsToFolder(const std::string& native) {
  struct stat status;
  return stat(native.c_str(), &status) == 0 && S_ISDIR(status.st_mode);
}

// Only the owner's write bit of a regular file decides; folders and links are never read-only.
bool IsReadOnly(mode_t mode) { return S_ISREG(mode) && !(mode & S_IWUSR); }

std::uint32_t AttributesOf(mode_t mode, const std::string& native) {
  if (S_ISLNK(mode)) {
    return FILE_ATTRIBUTE_REPARSE_POINT | (LeadsToFolder(native) ? FILE_ATTRIBUTE_DIRECTORY : 0);
  }
  if (S_ISDIR(mode)) return FILE_ATTRIBUTE_DIRECTORY;
  return IsReadOnly(mode) ? FILE_ATTRIBUTE_READONLY : FILE_ATTRIBUTE_NORMAL;
}

template <class Time>
std::uint64_t ToFileTime(const Time& time) {
  // Half a second after the start of 1970 adds 5000000. Earlier times come out right too, since
  // the negative product wraps in the unsigned sum.
  return kUnixEpoch + time.tv_sec * 10000000 + time.tv_nsec / 100;
}

// `at`, `name` and `flags` as statx takes them. Walks ask for many files, so all is asked at once.
bool GetStatusData(int at, const std::string& name, int flags, FileData& data) {
  struct statx status;
  if (statx(at, name.c_str(), flags, STATX_BASIC_STATS | STATX_BTIME, &status) != 0) return false;
  data.attributes = AttributesOf(status.stx_mode, name);
  data.size = S_ISREG(status.stx_mode) ? status.stx_size : 0;
  data.lastAccessTime = ToFileTime(status.stx_atime);
  data.lastWriteTime = ToFileTime(status.stx_mtime);
  // Stands where the file system keeps no creation time.
  data.creationTime = data.lastWriteTime;
  // Tests write into the past: the machine's own creation time is later then.
  if (status.stx_mask & STATX_BTIME) {
    data.creationTime = std::min(data.lastWriteTime, ToFileTime(status.stx_btime));
  }
  data.volumeSerialNumber =
      static_cast<std::uint32_t>(makedev(status.stx_dev_major, status.stx_dev_minor));
  data.fileIndex = status.stx_ino;
  data.links = status.stx_nlink;
  return true;
}

bool GetNativeFileData(const std::string& native, FileData& data) {
  if (native.empty()) return false;
  return GetStatusData(AT_FDCWD, native, AT_SYMLINK_NOFOLLOW, data) || FailOn(native);
}

// The files that this process has open, with what they do and what they let others do. Both are
// bits of the share mode.
struct Sharing {
  dev_t device;
  ino_t file;
  std::uint32_t uses;
  std::uint32_t allows;
  EntryData lastClosed;  // of a file that is written
};

// The methods do not take the lock themselves. Callers hold it, and Open keeps it from the check
// until its own entry is in, so that two conflicting opens cannot both pass.
struct SharingTable {
  std::mutex lock;
  // Ids start at 1, which leaves 0 to mean a File without an entry.
  std::uint64_t last = 0;
  std::map<std::uint64_t, Sharing> files;

  bool Allows(const struct stat& status, std::uint32_t uses, std::uint32_t allows) const {
    for (const auto& [id, other] : files) {
      if (other.device != status.st_dev || other.file != status.st_ino || !other.uses) continue;
      // Both sides have to agree. If a reader is open that shares only reading, a writer is
      // refused by the first test even when it shares everything itself; a newcomer that shares
      // nothing is refused by the second.
      if (uses & ~other.allows || other.uses & ~allows) return false;
    }
    return true;
  }
  // A folder learns of changes once all who make them have closed the file.
  EntryData GetLastClosed(const FileData& present) const {
    for (const auto& [id, other] : files) {
      // The serial number is the device number cut to 32 bits, so the stored device is cut alike
      // before they are compared.
      const bool isSame = static_cast<std::uint32_t>(other.device) == present.volumeSerialNumber &&
                          other.file == present.fileIndex;
      if (isSame && other.uses & FILE_SHARE_WRITE) return other.lastClosed;
    }
    return present;
  }
};

SharingTable& OpenFiles() {
  // Never freed, so that a File closed while the process ends still finds it.
  static auto* table = new SharingTable;
  return *table;
}

// Executing counts as reading. Access to attributes alone gives 0, and such a File takes no part
// in sharing.
std::uint32_t UsesOf(std::uint32_t access) {
  return (access & (GENERIC_READ | GENERIC_EXECUTE) ? FILE_SHARE_READ : 0) |
         (access & GENERIC_WRITE ? FILE_SHARE_WRITE : 0) |
         (access & DELETE ? FILE_SHARE_DELETE : 0);
}

// There is no O_TRUNC here: Open empties the file itself once sharing is settled, so a refused
// open leaves the content alone.
int OpenFlags(std::uint32_t access, Disposition disposition) {
  int flags = 0;
  if (disposition == CREATE_NEW) flags |= O_CREAT | O_EXCL;
  if (disposition == CREATE_ALWAYS || disposition == OPEN_ALWAYS) flags |= O_CREAT;
  if (access & GENERIC_WRITE) return flags | (access & GENERIC_READ ? O_RDWR : O_WRONLY);
  // Who neither reads nor writes needs no right to the content.
  const bool looksOnly = !(access & (GENERIC_READ | GENERIC_EXECUTE)) && !(flags & O_CREAT);
  return flags | (looksOnly ? O_PATH : O_RDONLY);
}

// What a file may be replaced by: an ordinary file that nobody holds open, or nothing yet.
bool CanReplace(const std::string& native) {
  struct stat status;
  if (lstat(native.c_str(), &status) != 0) return true;
  if (S_ISDIR(status.st_mode)) return Fail(ERROR_ACCESS_DENIED);
  return MayRemove(native) && CanRemove(status);
}

// Each step runs only if the one before it succeeded. The target is checked after the content is
// written, right before Commit, to keep the time between check and replacement short.
bool Replace(std::u16string_view path, std::string_view content, bool flushes) {
  const std::string native = NativePath(path);
  if (native.empty()) return false;
  RecordCall("WriteFile", path);
  Replacement file(native);
  return MayChangeFolderOf(native) && file.Open() && file.Write(content) && CanReplace(native) &&
         file.Commit(flushes);
}

// "*" stands for any run of characters, "?" for one.
bool Matches(std::u16string_view name, std::u16string_view mask) {
  // `star` is the place of the last star and `resume` the place in the name from which the text
  // after it was last tried. On a mismatch the star swallows one more character. "ab.txt" against
  // "*.txt" fails at "a" and at "b", then matches from the dot on. Earlier stars need no second
  // look.
  std::size_t n = 0, m = 0, star = mask.npos, resume = 0;
  while (n < name.size()) {
    if (m < mask.size() && mask[m] == u'*') {
      star = m++;
      resume = n;
    } else if (m < mask.size() && (mask[m] == u'?' || ToUpper(mask[m]) == ToUpper(name[n]))) {
      ++m, ++n;
    } else if (star != mask.npos) {
      m = star + 1;
      n = ++resume;
    } else {
      return false;
    }
  }
  // The name is used up, so what remains of the mask may only be stars: "a" fits "a**" but not
  // "a?".
  return mask.find_first_not_of(u'*', m) == mask.npos;
}

// A drive without an entry in `types` counts as fixed; without `freeSpace` the host's own figure
// is used.
struct DriveState {
  std::mutex lock;
  std::map<char16_t, std::uint32_t> types;
  std::optional<std::uint64_t> freeSpace;
};

DriveState& Drives() {
  static auto* drives = new DriveState;
  return *drives;
}

}  // namespace

bool CanRemove(const struct stat& status) {
  SharingTable& table = OpenFiles();
  std::scoped_lock lock(table.lock);
  constexpr std::uint32_t kAll = FILE_SHARE_READ | FILE_SHARE_WRITE | FILE_SHARE_DELETE;
  // The removal itself allows everything, so it fails only if someone has the file open without
  // sharing deletion.
  if (!table.Allows(status, FILE_SHARE_DELETE, kAll)) return Fail(ERROR_SHARING_VIOLATION);
  return !IsReadOnly(status.st_mode) || Fail(ERROR_ACCESS_DENIED);
}

std::uint32_t GetFileAttributes(std::u16string_view path) {
  const std::string native = NativePath(path);
  struct stat status;
  return GetStatus(native, status) ? AttributesOf(status.st_mode, native) : INVALID_FILE_ATTRIBUTES;
}

bool SetFileAttributes(std::u16string_view path, std::uint32_t attributes) {
  const std::string native = NativePath(path);
  struct stat status;
  if (!GetStatus(native, status)) return false;
  // For folders and links the call succeeds and changes nothing.
  if (!S_ISREG(status.st_mode)) return true;
  constexpr mode_t kWrite = S_IWUSR | S_IWGRP | S_IWOTH;
  // Read-only takes all three write bits away, and lifting it returns just the owner's: 0664
  // becomes 0444, then 0644.
  const mode_t mode =
      attributes & FILE_ATTRIBUTE_READONLY ? status.st_mode & ~kWrite : status.st_mode | S_IWUSR;
  return chmod(native.c_str(), mode & 07777) == 0 || FailWithErrno(errno);
}

bool GetFileData(std::u16string_view path, FileData& data) {
  return GetNativeFileData(NativePath(path), data);
}

bool CreateDirectory(std::u16string_view path) {
  const std::string native = NativePath(path);
  if (native.empty()) return false;
  RecordCall("CreateDirectory", path);
  // For an existing name the check is skipped, so that mkdir fails and the caller hears that the
  // name is taken rather than that access is denied.
  if (!Exists(native) && !MayChangeFolderOf(native)) return false;
  if (mkdir(native.c_str(), 0777) != 0) return FailOn(native);
  BelongToThreadUser(native);
  return true;
}

bool CreateDirectory(std::u16string_view path, const AccessList& list) {
  const std::string native = NativePath(path);
  if (native.empty()) return false;
  RecordCall("CreateDirectory", path);
  if (Exists(native)) return Fail(ERROR_ALREADY_EXISTS);
  if (!MayChangeFolderOf(native)) return false;
  // The folder is made under a name of this thread's own and renamed once it has its access list.
  // Nobody can find it at `path` with other rights.
  const std::string made = native + ".new" + std::to_string(gettid());
  if (mkdir(made.c_str(), 0777) != 0) return FailOn(native);
  BelongToThreadUser(made);
  // Without replacing, so a folder that someone else has made there in the meantime stays.
  if (GiveAccess(made, list) && Rename(made, native, /*replace=*/false)) return true;
  const std::uint32_t error = GetLastError();
  rmdir(made.c_str());
  return Fail(error);
}

bool RemoveDirectory(std::u16string_view path) {
  const std::string native = NativePath(path);
  struct stat status;
  if (!GetStatus(native, status)) return false;
  if (!LeadsToFolder(native)) return Fail(ERROR_DIRECTORY);
  RecordCall("RemoveDirectory", path);
  if (!MayRemove(native) || !CanRemove(status)) return false;
  // A link to a folder goes by itself and its target stays. rmdir would not take the link.
  const int result = S_ISLNK(status.st_mode) ? unlink(native.c_str()) : rmdir(native.c_str());
  return result == 0 || FailOn(native);
}

bool DeleteFile(std::u16string_view path) {
  const std::string native = NativePath(path);
  struct stat status;
  if (!GetStatus(native, status)) return false;
  // This includes links to folders, which RemoveDirectory takes.
  if (LeadsToFolder(native)) return Fail(ERROR_ACCESS_DENIED);
  if (!MayRemove(native) || !CanRemove(status)) return false;
  RecordCall("DeleteFile", path);
  return unlink(native.c_str()) == 0 || FailOn(native);
}

bool MoveFile(std::u16string_view from, std::u16string_view to, bool replace) {
  const std::string source = NativePath(from);
  std::string target = NativePath(to);
  struct stat status;
  if (target.empty() || !GetStatus(source, status)) return false;
  if (!MayRemove(source) || !CanRemove(status)) return false;
  RecordCall("MoveFile", std::u16string(from).append(u" to ").append(to));
  if (!MayChangeFolderOf(target)) return false;
  // Both paths lead to one native entry, for which the check of a file to be replaced would make
  // no sense.
  if (source == target) {
    // The same entry gets the spelling of the new name.
    const std::u16string full = GetFullPathName(to);
    // Takes what follows the last backslash as the caller spelled it: for C:\a\README.txt the
    // entry in its old folder becomes README.txt.
    target = ParentOf(target) + "/" + qon::ToUtf8(full.substr(full.rfind(u'\\') + 1));
    return Rename(source, target, true);
  }
  if (replace && !CanReplace(target)) return false;
  // Has to come before the rename, while the entry can still be found under `source`.
  if (ParentOf(source) != ParentOf(target)) KeepInherited(source);
  return Rename(source, target, replace);
}

bool CopyFile(std::u16string_view from, std::u16string_view to, bool failIfExists) {
  File source, copy;
  // Deletion is not shared, so this process cannot remove the source during the copy.
  const std::uint32_t share = FILE_SHARE_READ | FILE_SHARE_WRITE;
  if (!source.Open(from, GENERIC_READ, share, OPEN_EXISTING)) return false;
  RecordCall("CopyFile", std::u16string(from).append(u" to ").append(to));
  if (!copy.Open(to, GENERIC_WRITE, 0, failIfExists ? CREATE_NEW : CREATE_ALWAYS)) return false;
  std::vector<char> buffer(1 << 16);
  bool isGood = true;
  // Read fills the buffer unless the file ends, so a short read is the last one. 100000 bytes come
  // as 65536 and 34464; a file of exactly 65536 takes a second, empty read.
  for (std::size_t read = buffer.size(); isGood && read == buffer.size();) {
    isGood = source.Read(buffer.data(), buffer.size(), read) && copy.Write(buffer.data(), read);
  }
  if (isGood) return true;
  const std::uint32_t error = GetLastError();
  // The copy was opened sharing nothing, so DeleteFile would be refused while it is open. The
  // error was saved before, since the clean-up may set another.
  copy.Close();
  DeleteFile(to);
  return Fail(error);
}

bool FileSearch::FindFirst(std::u16string_view pattern, EntryData& data) {
  m_open = false;
  m_names.clear();
  const std::size_t maskStart = pattern.find_last_of(u"\\/:") + 1;
  const std::u16string_view mask = pattern.substr(maskStart);
  m_folder = NativePath(maskStart == 0 ? u"." : pattern.substr(0, maskStart));
  if (m_folder.empty()) return false;
  const std::unique_ptr<DIR, int (*)(DIR*)> entries(opendir(m_folder.c_str()), closedir);
  if (!entries) {
    if (errno == ENOTDIR) return Fail(ERROR_DIRECTORY);
    return errno == ENOENT ? Fail(ERROR_PATH_NOT_FOUND) : FailWithErrno(errno);
  }
  if (!MayRead(m_folder)) return Fail(ERROR_ACCESS_DENIED);
  std::vector<std::tuple<int, std::u16string, std::string>> found;
  while (const dirent* entry = readdir(entries.get())) {
    const auto name = qon::TryFromUtf8(entry->d_name);
    // Names that are not valid UTF-8 are left out. "*.*" means every name, even one without a dot,
    // which Matches would refuse.
    if (!name || (mask != u"*.*" && !Matches(*name, mask))) continue;
    // The two dot entries come first, then the others by upper-case name. The native name settles
    // the order of names that differ only in case.
    const int rank = *name == u"." ? 0 : *name == u".." ? 1 : 2;
    found.emplace_back(rank, ToUpper(*name), entry->d_name);
  }
  // The last one is read first.
  std::sort(found.rbegin(), found.rend());
  for (auto& [rank, key, native] : found) m_names.push_back(std::move(native));
  m_open = true;
  if (FindNext(data)) return true;
  m_open = false;
  return Fail(ERROR_FILE_NOT_FOUND);
}

// Only names were gathered at the start; the data of each entry is read when its turn comes.
bool FileSearch::FindNext(EntryData& data) {
  if (!m_open) return Fail(ERROR_INVALID_HANDLE);
  while (!m_names.empty()) {
    const std::string name = std::move(m_names.back());
    m_names.pop_back();
    // An entry that has gone since the search began is left out.
    FileData present;
    if (!GetNativeFileData(m_folder + "/" + name, present)) continue;
    {
      SharingTable& table = OpenFiles();
      std::scoped_lock lock(table.lock);
      // While a file is being written it is listed as it was before: one that grows from 10 to 500
      // bytes shows 10 until its writers have closed it.
      data = table.GetLastClosed(present);
    }
    // Set last, because the assignment above replaces the name as well.
    data.name = qon::FromUtf8(name);
    return true;
  }
  return Fail(ERROR_NO_MORE_FILES);
}

bool FileSearch::Close() {
  if (!std::exchange(m_open, false)) return Fail(ERROR_INVALID_HANDLE);
  m_names.clear();
  return true;
}

File& File::operator=(File&& other) noexcept {
  // The old descriptor, access and table entry pass to `other` together; none of them is closed
  // here.
  std::swap(m_descriptor, other.m_descriptor);
  std::swap(m_access, other.m_access);
  std::swap(m_sharing, other.m_sharing);
  return *this;
}

bool File::Open(std::u16string_view path, std::uint32_t access, std::uint32_t share,
                Disposition disposition, std::uint32_t flags) {
  // Whatever fails below, this object is left closed rather than with its former file.
  Close();
  const std::string native = NativePath(path);
  if (native.empty()) return false;
  const bool isItself = flags & FILE_FLAG_OPEN_REPARSE_POINT;
  if (LeadsToFolder(native)) {
    if (!(flags & FILE_FLAG_BACKUP_SEMANTICS)) return Fail(ERROR_ACCESS_DENIED);
    // The host refuses to open a folder for writing, so the wish shrinks to writing attributes.
    // With the disposition set below, nothing tries to create or empty the folder either.
    if (access & GENERIC_WRITE) access = (access & ~GENERIC_WRITE) | FILE_WRITE_ATTRIBUTES;
    disposition = OPEN_EXISTING;
  }
  struct stat entry;
  if (isItself && lstat(native.c_str(), &entry) == 0 && S_ISLNK(entry.st_mode)) {
    // O_PATH together with O_NOFOLLOW yields the link itself instead of an error. Such a File gets
    // no entry in the sharing table.
    m_descriptor = open(native.c_str(), O_PATH | O_NOFOLLOW | O_CLOEXEC);
    m_access = access;
    return IsOpen() || FailOn(native);
  }
  const bool existed = Exists(native);
  const bool truncates = disposition == CREATE_ALWAYS || disposition == TRUNCATE_EXISTING;
  // Emptying is writing, so rights and sharing are checked for it even if the caller asked only to
  // read.
  if (truncates) access |= GENERIC_WRITE;
  const bool isToBeThere = disposition == OPEN_EXISTING || disposition == TRUNCATE_EXISTING;
  if (!existed && !isToBeThere && !MayChangeFolderOf(native)) return false;
  if (existed && disposition == CREATE_NEW) return Fail(ERROR_FILE_EXISTS);
  if (existed && access & GENERIC_WRITE && !MayChange(native)) return Fail(ERROR_ACCESS_DENIED);
  if (existed && access & GENERIC_READ && !MayRead(native)) return Fail(ERROR_ACCESS_DENIED);
  if (existed && access & FILE_WRITE_ATTRIBUTES && !MayWriteAttributes(native)) {
    return Fail(ERROR_ACCESS_DENIED);
  }
  const mode_t mode = flags & FILE_ATTRIBUTE_READONLY ? 0444 : 0666;
  const int links = isItself ? O_NOFOLLOW : 0;
  // Filled step by step and handed over at the end, when nothing can fail any more.
  File file;
  file.m_descriptor = OpenNative(native, OpenFlags(access, disposition) | links, mode);
  if (file.m_descriptor < 0) {
    // EEXIST comes up if someone made the file after the look at `existed`.
    return errno == EEXIST ? Fail(ERROR_FILE_EXISTS) : FailOn(native);
  }
  struct stat status;
  if (fstat(file.m_descriptor, &status) != 0) return FailWithErrno(errno);
  // Tested here because the permission bits would not stop a process that runs as root. A file
  // just made read-only may still be written through this first descriptor.
  const bool isReadOnly = existed && IsReadOnly(status.st_mode);
  if (isReadOnly && access & GENERIC_WRITE) return Fail(ERROR_ACCESS_DENIED);
  if (!existed) {
    StampWrite(file.m_descriptor);
    BelongToThreadUser(native);
  }
  if (const std::uint32_t uses = UsesOf(access)) {
    SharingTable& table = OpenFiles();
    std::scoped_lock lock(table.lock);
    if (!table.Allows(status, uses, share)) return Fail(ERROR_SHARING_VIOLATION);
    FileData present;
    // A writer notes the file's data before the truncation below, for folder listings to show
    // meanwhile.
    if (uses & FILE_SHARE_WRITE && !file.GetData(present)) return false;
    // Access for deletion alone may have opened with O_PATH, and such a descriptor cannot be
    // locked.
    const bool lockable = access & (GENERIC_READ | GENERIC_WRITE | GENERIC_EXECUTE);
    // The table knows this process only; the lock tells others that run this code. It is exclusive
    // if nothing is shared, and it fails at once rather than wait.
    if (lockable && flock(file.m_descriptor, (share ? LOCK_SH : LOCK_EX) | LOCK_NB) != 0) {
      return Fail(ERROR_SHARING_VIOLATION);
    }
    file.m_sharing = ++table.last;
    // A second writer takes over what the first one noted, so it does not matter which of them a
    // listing finds. For readers the value stays unused.
    table.files.emplace(file.m_sharing, Sharing{status.st_dev, status.st_ino, uses, share,
                                                table.GetLastClosed(present)});
  }
  if (truncates) {
    if (ftruncate(file.m_descriptor, 0) != 0) return FailWithErrno(errno);
    StampWrite(file.m_descriptor);
  }
  file.m_access = access;
  *this = std::move(file);
  // As Windows does, tell a caller that always gets a file whether it was there.
  const bool tells = disposition == CREATE_ALWAYS || disposition == OPEN_ALWAYS;
  SetLastError(existed && tells ? ERROR_ALREADY_EXISTS : ERROR_SUCCESS);
  return true;
}

bool File::Allows(std::uint32_t access) const {
  constexpr std::uint32_t kAnyUse = GENERIC_READ | GENERIC_WRITE | GENERIC_EXECUTE;
  // Reading, writing or executing brings the right to read the security data with it; a File
  // opened for attributes alone lacks it. Otherwise each bit asked for must have been granted at
  // opening.
  const std::uint32_t allowed = m_access | (m_access & kAnyUse ? READ_CONTROL : 0);
  return IsOpen() && (allowed & GENERIC_ALL || (allowed & access) == access);
}

void File::Close() {
  if (m_descriptor < 0) return;
  // Closing comes before the table entry goes: another open that passes the table then does not
  // run into the lock of this descriptor.
  close(std::exchange(m_descriptor, -1));
  SharingTable& table = OpenFiles();
  std::scoped_lock lock(table.lock);
  // An id of 0 erases nothing.
  table.files.erase(std::exchange(m_sharing, 0));
}

// Goes on until the buffer is full or the file ends, so fewer bytes than asked mean the end. At
// the end it succeeds with 0.
bool File::Read(void* buffer, std::size_t size, std::size_t& read) {
  read = 0;
  while (read < size) {
    const ssize_t count = ::read(m_descriptor, static_cast<char*>(buffer) + read, size - read);
    if (count < 0 && errno == EINTR) continue;
    if (count < 0) return FailWithErrno(errno);
    if (count == 0) break;
    read += count;
  }
  return true;
}

bool File::Write(const void* data, std::size_t size) {
  return WriteAll(m_descriptor, {static_cast<const char*>(data), size});
}

bool File::GetData(FileData& data) const {
  // The empty name with AT_EMPTY_PATH asks about the descriptor, which stays right after a rename.
  return GetStatusData(m_descriptor, "", AT_EMPTY_PATH, data) || FailWithErrno(errno);
}

bool File::GetSize(std::uint64_t& size) const {
  FileData data;
  if (!GetData(data)) return false;
  size = data.size;
  return true;
}

bool File::SetPosition(std::uint64_t position) {
  return lseek(m_descriptor, position, SEEK_SET) >= 0 || FailWithErrno(errno);
}

bool File::GetPosition(std::uint64_t& position) const {
  const off_t offset = lseek(m_descriptor, 0, SEEK_CUR);
  if (offset < 0) return FailWithErrno(errno);
  position = offset;
  return true;
}

// Makes the current position the end. At position 10 a file of 100 bytes is cut to 10, and one of
// 4 is filled up with zeros.
bool File::SetEnd() {
  std::uint64_t position;
  if (!GetPosition(position)) return false;
  if (ftruncate(m_descriptor, position) != 0) return FailWithErrno(errno);
  StampWrite(m_descriptor);
  return true;
}

bool File::Flush() { return fsync(m_descriptor) == 0 || FailWithErrno(errno); }

std::optional<std::string> ReadWholeFile(std::u16string_view path, std::uint64_t maximum) {
  File file;
  std::uint64_t size = 0;
  const std::uint32_t share = FILE_SHARE_READ | FILE_SHARE_WRITE | FILE_SHARE_DELETE;
  if (!file.Open(path, GENERIC_READ, share, OPEN_EXISTING) || !file.GetSize(size)) return {};
  // Refused before memory is taken for the content.
  if (size > maximum) return Fail(ERROR_MORE_DATA, std::nullopt);
  std::string content(size, '\0');
  std::size_t read = 0;
  if (!file.Read(content.data(), size, read)) return {};
  // The file may have shrunk since its size was asked.
  content.resize(read);
  return content;
}

bool WriteFileAtomically(std::u16string_view path, std::string_view content) {
  return Replace(path, content, /*flushes=*/true);
}

bool SaveFile(std::u16string_view path, std::string_view content) {
  return Replace(path, content, /*flushes=*/false);
}

std::u16string GetTempFileName(std::u16string_view folder, std::u16string_view prefix) {
  // Starts from the process id, so that processes seldom try the same names; atomic, so that
  // threads get different numbers.
  static std::atomic<std::uint32_t> last{static_cast<std::uint32_t>(getpid()) << 8};
  for (int attempt = 0; attempt < 0xFFFF; ++attempt) {
    char16_t digits[4];
    std::uint32_t number = ++last;
    // The lowest digit comes first: 0x1234 becomes 4321. Only the low 16 bits enter the name.
    for (char16_t& digit : digits) digit = u"0123456789ABCDEF"[number & 15], number >>= 4;
    std::u16string path(folder);
    if (!path.empty() && path.back() != u'\\') path += u'\\';
    path.append(prefix.substr(0, 3)).append(digits, 4).append(u".tmp");
    File file;
    // CREATE_NEW makes the empty file, which reserves the name for the caller. Just a taken name
    // is worth another attempt; other errors end the search.
    if (file.Open(path, GENERIC_WRITE, 0, CREATE_NEW)) return path;
    if (GetLastError() != ERROR_FILE_EXISTS) return {};
  }
  return {};
}

std::uint32_t GetDriveType(std::u16string_view path) {
  const std::u16string full = GetFullPathName(path);
  if (full.empty()) return DRIVE_NO_ROOT_DIR;
  if (full[0] == u'\\' && !full.starts_with(u"\\\\?\\")) return DRIVE_REMOTE;
  const char16_t drive = ToUpper(full[0] == u'\\' ? full[4] : full[0]);
  const std::u16string root{drive, u':', u'\\'};
  if (GetFileAttributes(root) == INVALID_FILE_ATTRIBUTES) return DRIVE_NO_ROOT_DIR;
  DriveState& drives = Drives();
  std::scoped_lock lock(drives.lock);
  const auto found = drives.types.find(drive);
  return found == drives.types.end() ? DRIVE_FIXED : found->second;
}

bool GetDiskFreeSpace(std::u16string_view path, std::uint64_t& freeBytes) {
  const std::string native = NativePath(path);
  struct statvfs status;
  if (native.empty()) return false;
  if (statvfs(native.c_str(), &status) != 0) return FailOn(native);
  DriveState& drives = Drives();
  std::scoped_lock lock(drives.lock);
  // Blocks open to ordinary users times their size: 1000 of 4096 bytes give 4096000. A prescribed
  // value wins, but the path must exist all the same.
  freeBytes = drives.freeSpace.value_or(status.f_bavail * status.f_frsize);
  return true;
}

}  // namespace windows

namespace fake {

void DriveRoot::SetDriveType(char16_t drive, std::uint32_t type) {
  auto& drives = windows::Drives();
  std::scoped_lock lock(drives.lock);
  drives.types[drive] = type;
}

void DriveRoot::SetFreeSpace(std::uint64_t bytes) {
  auto& drives = windows::Drives();
  std::scoped_lock lock(drives.lock);
  drives.freeSpace = bytes;
}

// Brings back fixed drives and the host's own free space.
void DriveRoot::ForgetDrives() {
  auto& drives = windows::Drives();
  std::scoped_lock lock(drives.lock);
  drives.types.clear();
  drives.freeSpace.reset();
}

}  // namespace fake
