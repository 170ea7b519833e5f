/*
 * Answers for the memory and the privileges of this process from the machine's state, and falls
 * back on Linux's own figures when the state sets none. Requests to change something are noted
 * with RecordCall.
 */
#include "platform/windows/process_memory.h"

#include <malloc.h>
#include <unistd.h>

#include <fstream>

#include "platform/testing/process_memory.h"
#include "platform/windows/last_error.h"
#include "platform/windows/machine_state.h"

namespace windows {
namespace {

// In pages: size, resident, shared, text, library, data.
ProcessMemory ReadOwnMemory() {
  std::uint64_t size = 0, resident = 0, shared = 0, text = 0, library = 0, data = 0;
  std::ifstream("/proc/self/statm") >> size >> resident >> shared >> text >> library >> data;
  // The file counts pages: with pages of 4096 bytes, 3 of them are 12288 bytes.
  const std::uint64_t page = sysconf(_SC_PAGESIZE);
  return {.privateUsage = data * page, .workingSet = resident * page};
}

}  // namespace

bool GetProcessMemoryInfo(ProcessMemory& memory) {
  // A copy, so the lock is not held while the figures are read from the file.
  const fake::ProcessMemory state = LockedMachine()->Part<fake::ProcessMemory>();
  if (!state.isKnown) return Fail(ERROR_ACCESS_DENIED);
  memory = state.now ? *state.now : ReadOwnMemory();
  return true;
}

// A process of 64 bits never runs out of them.
bool CanReserveAddresses(std::uint64_t) {
  // One answer for every size, as the state sets it.
  return LockedMachine()->Part<fake::ProcessMemory>().hasFreeAddresses;
}

void EmptyWorkingSet() {
  RecordCall("EmptyWorkingSet");
  // Hands free heap memory back to the system.
  malloc_trim(0);
}

void FlushModifiedPages() { RecordCall("FlushModifiedPages"); }

bool EnablePrivilege(std::u16string_view name, bool enable) {
  // A refusal comes before the record, so the log shows granted requests only. Disabling is
  // refused in the same way.
  if (!LockedMachine()->Part<fake::ProcessMemory>().mayHavePrivileges) {
    return Fail(ERROR_ACCESS_DENIED);
  }
  RecordCall(enable ? "EnablePrivilege" : "DisablePrivilege", name);
  auto& enabled = LockedMachine()->Part<fake::ProcessMemory>().privileges;
  // The casts give both branches one type, since emplace and erase return different ones.
  enable ? void(enabled.emplace(name)) : void(enabled.erase(std::u16string(name)));
  return true;
}

bool HasPrivilege(std::u16string_view name) {
  return LockedMachine()->Part<fake::ProcessMemory>().privileges.contains(std::u16string(name));
}

}  // namespace windows
