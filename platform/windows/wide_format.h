// The wide printf of the C library of Windows.
#pragma once

#include <cstdarg>
#include <string>

namespace windows {

// "%s" takes UTF-16 here, and "%S" narrow text.
std::u16string FormatWide(const char16_t* format, va_list arguments);

}  // namespace windows
