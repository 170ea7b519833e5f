/*
 * Edits the access list of the reports folder. One function opens the folder by its name and adds
 * entries for interactive users. The other takes an open folder and splits entries that are too
 * wide: a narrowed one for the folder, the former rights for what inherits them.
 */
#include "reporting/writer/folder_access.h"

#include <algorithm>

#include "common/system_owned.h"
#include "platform/windows/file_security.h"
#include "platform/windows/last_error.h"
#include "platform/windows/reparse_point.h"
#include "qon/trace.h"

namespace bl::reporting {
namespace {

constexpr std::uint32_t kToUse =
    windows::GENERIC_READ | windows::GENERIC_WRITE | windows::GENERIC_EXECUTE;
constexpr std::uint32_t kDeleteEntries = 0x40, kWriteOwner = 0x80000;
constexpr std::uint32_t kToTakeAway =
    windows::DELETE | windows::WRITE_DAC | kWriteOwner | kDeleteEntries;

bool IsTooWide(const windows::AccessEntry& entry) {
  // Inherit-only entries don't count, as they give no right to the folder itself.
  return entry.mask & (windows::GENERIC_ALL | kToTakeAway) && !IsOfSystem(entry.user) &&
         !(entry.flags & windows::INHERIT_ONLY_ACE);
}

}  // namespace

bool SetFolderAccess(const std::u16string& folder, qon::ITracer* tracer) {
  const auto fail = [tracer](const char* message) {
    QON_TRACE(tracer, 300) << message << windows::GetLastError();
    return false;
  };
  windows::File file;
  // Folders open only with backup semantics. The other flag opens a link itself, not its target.
  if (!file.Open(folder, windows::READ_CONTROL | windows::WRITE_DAC, 0, windows::OPEN_EXISTING,
                 windows::FILE_FLAG_BACKUP_SEMANTICS | windows::FILE_FLAG_OPEN_REPARSE_POINT)) {
    return fail("Failed to open reports folder: ");
  }
  windows::AccessList list;
  if (!windows::GetFileAccessList(file, list)) return fail("Failed to get dacl: ");
  const windows::Sid user = *windows::ConvertStringSidToSid(windows::kInteractive);
  list.push_back({user, kToUse});
  list.push_back(
      {user, windows::GENERIC_ALL, windows::OBJECT_INHERIT_ACE | windows::INHERIT_ONLY_ACE});
  return windows::SetFileAccessList(file, list) || fail("Failed to set dacl: ");
}

void LimitFolderAccess(const windows::File& folder) {
  windows::Sid owner;
  // An owner may change the list whatever it says, so this is done even if no entry is too wide.
  if (windows::GetFileOwner(folder, owner) && !IsOfSystem(owner)) {
    windows::SetFileOwner(folder, *windows::ConvertStringSidToSid(windows::kLocalSystem));
  }
  windows::AccessList list, limited;
  if (!windows::GetFileAccessList(folder, list)) return;
  if (std::none_of(list.begin(), list.end(), &IsTooWide)) return;
  for (windows::AccessEntry& entry : list) {
    if (IsTooWide(entry)) {
      const std::uint32_t mask = entry.mask & windows::GENERIC_ALL ? kToUse : entry.mask;
      limited.push_back({entry.user, mask & ~kToTakeAway});
      entry.flags |= windows::INHERIT_ONLY_ACE;
    }
    // An entry that had no flags now has just this one and would apply to nothing, so it goes. One
    // that files inherit stays.
    if (entry.flags != windows::INHERIT_ONLY_ACE) limited.push_back(std::move(entry));
  }
  // Without protection, entries from the folders above could widen the list again.
  windows::SetFileAccessList(folder, limited, /*isProtected=*/true);
}

}  // namespace bl::reporting
