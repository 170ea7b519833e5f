// Links as entries of their own.
#pragma once

#include <cstdint>
#include <string_view>

#include "platform/windows/file.h"

namespace windows {

// Among the flags with which a File is opened: a link is not followed, but opened itself. Calls
// that take the path go on following it: whoever wants no link has to look at the attributes.
inline constexpr std::uint32_t FILE_FLAG_OPEN_REPARSE_POINT = 0x00200000;

// Makes a link of an empty folder where it stands, as FSCTL_SET_REPARSE_POINT does. That takes no
// more than to have it open for writing or for writing its attributes, and nobody who has it open,
// too, can keep it from becoming one.
bool SetReparsePoint(const File& folder, std::u16string_view target);

}  // namespace windows
