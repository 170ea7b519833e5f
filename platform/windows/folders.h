// The folders that Windows keeps for a purpose. Empty, with the last error set, when there is none.
#pragma once

#include <cstdint>
#include <string>

#include "platform/windows/security.h"

namespace windows {

inline constexpr std::uint32_t CSIDL_DESKTOP = 0x00;
inline constexpr std::uint32_t CSIDL_COMMON_PROGRAMS = 0x17;
inline constexpr std::uint32_t CSIDL_LOCAL_APPDATA = 0x1C;
inline constexpr std::uint32_t CSIDL_COMMON_APPDATA = 0x23;
inline constexpr std::uint32_t CSIDL_WINDOWS = 0x24;
inline constexpr std::uint32_t CSIDL_SYSTEM = 0x25;
inline constexpr std::uint32_t CSIDL_PROGRAM_FILES = 0x26;
inline constexpr std::uint32_t CSIDL_SYSTEMX86 = 0x29;

// A user's own folder, or the thread's user's without a token. The others are the same for all.
std::u16string SHGetFolderPath(std::uint32_t csidl, const Token* token = nullptr);
// Ends with a backslash.
std::u16string GetTempPath();

}  // namespace windows
