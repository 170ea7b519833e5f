// The memory of this process, and what the module asks the machine to do with it.
#pragma once

#include <cstdint>
#include <string_view>

namespace windows {

struct ProcessMemory {
  std::uint64_t privateUsage = 0;  // bytes
  std::uint64_t workingSet = 0;
};

bool GetProcessMemoryInfo(ProcessMemory& memory);
// Whether a free block of addresses of such a size is left.
bool CanReserveAddresses(std::uint64_t size);
void EmptyWorkingSet();
void FlushModifiedPages();

// Of this process's token.
bool EnablePrivilege(std::u16string_view name, bool enable = true);
bool HasPrivilege(std::u16string_view name);

}  // namespace windows
