// Which privileges of programs each version of Windows knows.
#pragma once

#include <cstdint>

namespace bl::hips {

// 0 to 11: odd for 64-bit systems. Throws when Windows does not tell its version.
std::uint32_t GetOsNumber();

bool IsPrivilegeValid(std::uint32_t privilege, std::uint32_t osNumber);

}  // namespace bl::hips
