// While it lives, SQLite can read no file in this process.
#pragma once

#include <sqlite3.h>
#include <sys/types.h>

#include <cerrno>

namespace fake {

// Replaces the read calls of SQLite's default file system with one that fails, and restores them
// at the end. The replacement counts for the whole process, so keep one instance at a time.
class UnreadableDisk {
 public:
  explicit UnreadableDisk(int error = EIO) {
    s_error = error;
    Set(Fail);
  }
  ~UnreadableDisk() { Set(nullptr); }
  UnreadableDisk(const UnreadableDisk&) = delete;

 private:
  using Read = ssize_t (*)(int, void*, std::size_t, off_t);

  static ssize_t Fail(int, void*, std::size_t, off_t) {
    errno = s_error;
    return -1;
  }
  // Null makes SQLite go back to its default call.
  static void Set(Read read) {
    sqlite3_vfs* const disk = sqlite3_vfs_find(nullptr);
    for (const char* call : {"read", "pread", "pread64"}) {
      disk->xSetSystemCall(disk, call, reinterpret_cast<sqlite3_syscall_ptr>(read));
    }
  }

  static inline int s_error = 0;
};

}  // namespace fake
