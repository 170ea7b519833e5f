// The short names of the versions of Windows, which users and statistics know them by.
#pragma once

#include "platform/windows/machine.h"

namespace bl {

inline constexpr std::uint8_t kWorkstation = 1;  // a product type; all others are servers

// "7" or "2008 R2". Null for a version without one, and for 5.2, which several products share.
const char16_t* FindWindowsName(const windows::OsVersion& version);

}  // namespace bl
