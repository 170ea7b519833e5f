// What the stand-ins do with native files. Calls that fail leave the last error.
#pragma once

#include <sys/stat.h>
#include <sys/types.h>

#include <string>
#include <string_view>

#include "platform/windows/security.h"

namespace windows {

// Fails with the reason of the last system call on a path; a missing folder is told from a missing
// entry.
bool FailOn(const std::string& path);
// As open does, but it never waits for anybody, and refuses what is neither file nor folder: a
// named pipe, a device.
int OpenNative(const std::string& path, int flags, mode_t mode = 0666);
// Whether an entry may be renamed or deleted: it is not read-only, and nobody who has it open
// minds.
bool CanRemove(const struct stat& status);
// Whether the user for whom the thread acts may change or read an entry, or add entries to its
// folder and remove them.
bool MayChange(const std::string& native);
bool MayRead(const std::string& native);
bool MayWriteAttributes(const std::string& native);
bool MayChangeFolderOf(const std::string& native);
// Whether he may delete or rename an entry: who may only add others may not.
bool MayRemove(const std::string& native);
// For an entry that the thread has just made.
void BelongToThreadUser(const std::string& native);
// Makes somebody the owner of a link itself.
void GiveLink(const std::string& native, const Sid& owner);
// Its whole list, for a folder that is being made.
bool GiveAccess(const std::string& native, const AccessList& list);
// For an entry that will be somewhere else, or whose folder will hand down other rights.
void KeepInherited(const std::string& native);
bool Rename(const std::string& from, const std::string& to, bool replace);
bool WriteAll(int descriptor, std::string_view data);
// As other components write a file: whole, but without a flush.
bool SaveFile(std::u16string_view path, std::string_view content);
// What is written while a test holds the clock gets that clock's time.
void StampWrite(int descriptor);

// A file that is written beside its target and takes its place when it is whole: a reader, or
// whoever comes after a crash, finds the old content or the new one. Several writers of one target
// wait for each other. What a crash leaves is overwritten by the next writer.
class Replacement {
 public:
  explicit Replacement(std::string target, mode_t mode = 0666)
      : m_target(std::move(target)), m_path(m_target + ".new"), m_mode(mode) {}
  ~Replacement();
  Replacement(const Replacement&) = delete;

  bool Open();
  bool Write(std::string_view data);
  // Without a flush a power cut soon after leaves an empty file: most programs write so.
  bool Commit(bool flushes = true);

 private:
  std::string m_target;
  std::string m_path;
  mode_t m_mode;
  int m_descriptor = -1;
  bool m_committed = false;
};

}  // namespace windows
