#include "wud_platform/src/ipm/updates/inner_path.h"

#include <algorithm>

namespace bl::ipm {

bool IsInnerPath(std::u16string_view path) {
  const auto isUnsafe = [](char16_t c) { return c < 0x20 || c == u':'; };
  if (path.empty() || path[0] == u'\\' || path[0] == u'/') return false;
  if (std::any_of(path.begin(), path.end(), isUnsafe)) return false;
  for (std::size_t at = 0; at < path.size();) {
    const std::size_t end = std::min(path.find_first_of(u"\\/", at), path.size());
    const std::u16string_view name = path.substr(at, end - at);
    // Windows drops dots and blanks at the end of a name, so ".. ." leads up, too.
    const bool isOnlyTail = name.find_first_not_of(u". ") == name.npos;
    if (isOnlyTail && !name.empty() && name != u".") return false;
    at = end + 1;
  }
  return true;
}

}  // namespace bl::ipm
