// Links as entries of their own.
#pragma once

#include <cstdint>

namespace windows {

// Among the flags with which a File is opened: a link is not followed, but opened itself. Calls
// that take the path go on following it: whoever wants no link has to look at the attributes.
inline constexpr std::uint32_t FILE_FLAG_OPEN_REPARSE_POINT = 0x00200000;

}  // namespace windows
