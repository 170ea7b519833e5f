// Exchanges files and folders as a whole.
#pragma once

#include <string_view>

namespace windows {

// Puts `replacement` in the place of `replaced`, whose owner and rights it takes over. Whoever
// reads finds the one or the other, also after a crash; but nothing is flushed. Both are in one
// folder.
bool ReplaceFile(std::u16string_view replaced, std::u16string_view replacement);

// Puts each of two entries of one drive in the place of the other, as one transaction of the file
// system.
bool Exchange(std::u16string_view first, std::u16string_view second);

}  // namespace windows
