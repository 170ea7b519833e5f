// The framework's printf-style trace lines.
#pragma once

#include <cstdarg>
#include <string>

namespace tessel {

// Takes the usual directives and "%terr" (a 32-bit result code). Wide texts ("%S", "%ls", "%ws")
// are UTF-16 and come out as UTF-8. "l" numbers have 32 bits, "ll" and "I64" numbers 64.
std::string FormatTrace(const char* format, va_list arguments);

}  // namespace tessel
