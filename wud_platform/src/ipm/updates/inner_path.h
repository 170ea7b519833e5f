// Names that come with content become paths only through this check.
#pragma once

#include <string_view>

namespace bl::ipm {

// Whether the path, put behind that of a folder, names something below the folder, and an ordinary
// file rather than a stream of one. Both separators count.
bool IsInnerPath(std::u16string_view path);

}  // namespace bl::ipm
