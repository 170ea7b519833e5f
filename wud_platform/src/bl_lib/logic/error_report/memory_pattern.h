// The pattern by which the diagnostics find memory that changes by itself.
#pragma once

#include <array>
#include <cstdint>

namespace bl {

// 128 KiB, each byte 0xAA.
inline constexpr std::uint32_t kMemoryPatternWord = 0xAAAAAAAA;
using MemoryPattern = std::array<std::uint32_t, 0x8000>;

// For keeping the pattern in physical memory.
bool EnableLockMemoryPrivilege(bool enable);

// Ends the process at the first word that has changed. Works only while the machine has nothing
// better to do.
void CheckMemoryPattern(const MemoryPattern& pattern);

// They end the process; the dumps tell them apart by their markers.
void RaisePatternFault();
void RaiseTestFault();

}  // namespace bl
