/*
 * Opens, writes and renames native files and turns a failed system call into the last error. A
 * Replacement goes through Open, Write and Commit in that order: Open locks the file beside the
 * target, Write fills it, and Commit renames it while the lock is still held. Closing the
 * descriptor in the destructor ends the lock. FailOn reads errno, so it must come right after the
 * call that failed.
 */
#include "platform/windows/native_file.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>

#include "platform/windows/clock.h"
#include "platform/windows/last_error.h"

namespace windows {
namespace {

std::string ParentOf(const std::string& path) { return path.substr(0, path.rfind('/')); }

bool Exists(const std::string& path) {
  struct stat status;
  return lstat(path.c_str(), &status) == 0;
}

}  // namespace

Replacement::~Replacement() {
  if (m_descriptor < 0) return;
  // Comes before the close, while the lock is still held. After a commit the name is free for the
  // next writer, whose file must stay.
  if (!m_committed) unlink(m_path.c_str());
  close(m_descriptor);
}

bool Replacement::Open() {
  for (;;) {
    // There is no O_TRUNC here: until the lock is held, the content may belong to a writer who is
    // still busy.
    m_descriptor = OpenNative(m_path, O_WRONLY | O_CREAT | O_NOFOLLOW, m_mode);
    if (m_descriptor < 0) return FailOn(m_path);
    while (flock(m_descriptor, LOCK_EX) != 0 && errno == EINTR) {
    }
    // The writer before this one may have renamed or removed the file meanwhile.
    struct stat opened, present;
    const bool same = fstat(m_descriptor, &opened) == 0 && lstat(m_path.c_str(), &present) == 0 &&
                      opened.st_ino == present.st_ino;
    if (same && opened.st_nlink > 1) {
      unlink(m_path.c_str());  // a second name that somebody has given another's file
    } else if (same) {
      BelongToThreadUser(m_path);
      return ftruncate(m_descriptor, 0) == 0 || FailWithErrno(errno);
    }
    close(m_descriptor);
  }
}

bool Replacement::Write(std::string_view data) { return WriteAll(m_descriptor, data); }

bool Replacement::Commit(bool flushes) {
  if (flushes && fsync(m_descriptor) != 0) return FailWithErrno(errno);
  m_committed = Rename(m_path, m_target, /*replace=*/true);
  if (!m_committed || !flushes) return m_committed;
  // The flush of the folder makes the rename itself last. Its result doesn't count, as the target
  // has been replaced already.
  const int folder = open(ParentOf(m_target).c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
  if (folder >= 0) fsync(folder), close(folder);
  return true;
}

bool FailOn(const std::string& path) {
  // Kept because the lstat in Exists may overwrite errno.
  const int error = errno;
  if (error == ENOENT && !Exists(ParentOf(path))) return Fail(ERROR_PATH_NOT_FOUND);
  return FailWithErrno(error);
}

int OpenNative(const std::string& path, int flags, mode_t mode) {
  const int descriptor = open(path.c_str(), flags | O_CLOEXEC | O_NONBLOCK, mode);
  struct stat status;
  if (descriptor < 0 || fstat(descriptor, &status) != 0) return descriptor;
  if (S_ISREG(status.st_mode) || S_ISDIR(status.st_mode)) return descriptor;
  close(descriptor);
  errno = ENXIO;
  return -1;
}

bool Rename(const std::string& from, const std::string& to, bool replace) {
  const unsigned flags = replace ? 0 : RENAME_NOREPLACE;
  if (renameat2(AT_FDCWD, from.c_str(), AT_FDCWD, to.c_str(), flags) == 0) return true;
  // ENOENT can mean either path. If the source is there, it is the target's folder that is
  // missing.
  return FailOn(errno == ENOENT && Exists(from) ? to : from);
}

bool WriteAll(int descriptor, std::string_view data) {
  while (!data.empty()) {
    const ssize_t written = write(descriptor, data.data(), data.size());
    if (written < 0 && errno == EINTR) continue;
    if (written < 0) return FailWithErrno(errno);
    data.remove_prefix(written);
  }
  StampWrite(descriptor);
  return true;
}

void StampWrite(int descriptor) {
  if (!IsClockStopped()) return;
  constexpr std::uint64_t kUnixEpoch = 116444736000000000;
  const std::uint64_t now = GetSystemTimeAsFileTime() - kUnixEpoch;
  // The clock counts units of 100 ns: 15000000 of them give 1 second and 5000000 * 100 = 500000000
  // nanoseconds.
  const timespec time{static_cast<time_t>(now / 10000000), static_cast<long>(now % 10000000 * 100)};
  const timespec times[] = {time, time};
  futimens(descriptor, times);
}

}  // namespace windows
