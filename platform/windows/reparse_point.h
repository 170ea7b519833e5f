// Links as entries of their own.
#pragma once

#include <cstdint>

namespace windows {

// Among the flags with which a File is opened: a link is not followed. As nobody reads what links
// hold themselves, it cannot be opened at all then.
inline constexpr std::uint32_t FILE_FLAG_OPEN_REPARSE_POINT = 0x00200000;

}  // namespace windows
