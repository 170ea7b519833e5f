// Reads numbers and lines off the front of a text, as the product's list files hold them.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

namespace bl {

// Blanks are spaces and tabs.
void SkipBlanks(std::u16string_view& text);
// To the first digit or sign; to the end when there is none.
void SkipToNumber(std::u16string_view& text);
// Blanks, a sign if any, and digits: 0 without digits.
std::int32_t TakeInteger(std::u16string_view& text);
// The text up to a CR; the LF behind it and the blanks at the start of the next line go as well.
// Nothing at the end of the text.
std::optional<std::u16string_view> TakeLine(std::u16string_view& text);

// The number that a text begins with, as the C library reads it: 0 for anything else, all ones for
// one that is too large.
std::uint32_t ParseUnsigned(std::u16string_view text);
// Throws std::invalid_argument or std::out_of_range.
std::uint64_t ParseUnsigned64(std::u16string_view text);

}  // namespace bl
