// The code page of the console and of older programs: 850, that of a Windows for Western Europe.
#pragma once

#include <string>
#include <string_view>

namespace windows {

// UTF-16 units that the code page lacks become the substitute.
std::string WideCharToOem(std::u16string_view text, char substitute);

}  // namespace windows
