// Exchanges a file as a whole.
#pragma once

#include <string_view>

namespace windows {

// Puts `replacement` in the place of `replaced`, whose owner and rights it takes over. Whoever
// reads finds the one or the other, also after a crash. Both are in one folder.
bool ReplaceFile(std::u16string_view replaced, std::u16string_view replacement);

}  // namespace windows
