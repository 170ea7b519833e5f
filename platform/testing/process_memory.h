// The memory of the process as a test wants it to be:
//
//   machine->Part<fake::ProcessMemory>().now = {.privateUsage = 3ull << 30};
#pragma once

#include <optional>
#include <set>
#include <string>

#include "platform/windows/process_memory.h"

namespace fake {

struct ProcessMemory {
  std::optional<windows::ProcessMemory> now;  // the truth while nothing is set
  bool isKnown = true;
  bool hasFreeAddresses = true;
  bool mayHavePrivileges = true;
  std::set<std::u16string> privileges;  // those that are enabled
};

}  // namespace fake
