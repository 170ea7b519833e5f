// The thread's last Win32 error, as the stand-ins for Windows calls leave it.
#pragma once

#include <cstdint>

namespace windows {

std::uint32_t GetLastError();
void SetLastError(std::uint32_t error);

}  // namespace windows
