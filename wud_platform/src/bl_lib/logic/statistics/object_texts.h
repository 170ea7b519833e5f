// The texts by which detected objects are known: their paths and the digits of their digests.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "qon/result.h"

namespace bl {

// What stands behind the last slash of either kind.
std::u16string_view FileNameOf(std::u16string_view path);

// Whether a script's address leads to a file of this machine: "file:///C:/a.js".
bool IsLocalFilePath(std::u16string_view address);

// The name of a script with its number among those of its page: "page.html[12]".
struct IndexedName {
  std::u16string_view name;
  std::uint32_t index = 0;
};
// Nothing for a name without a number of one to eight digits in brackets at its end.
std::optional<IndexedName> SplitIndexedName(std::u16string_view text);

// An even number of hexadecimal digits, and at least two.
bool IsHexText(std::u16string_view text);
// The first eight bytes that such a text stands for; missing ones are 0.
qon::result_t ParseHexText(std::u16string_view text, std::array<std::uint8_t, 8>& bytes);

}  // namespace bl
