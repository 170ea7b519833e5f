// The values of filters: ranges of numbers ("3-7;12-"), windows of time
// ("2015-01-01T00:00:00Z-2015-12-31T23:59:59Z"), masks ("en*") and lists ("wef;gol").
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace bl::ipm {

// Both ends are included.
using ValueRange = std::pair<std::uint64_t, std::uint64_t>;

inline constexpr std::uint64_t kEndOfTime = 0x7FFFFFFFFFFFFFFF;

// Takes the "!" that negates a filter off its value, and the "\" before a "!" or "\" that belongs
// to the value. Answers whether the filter is negated; throws for a value that says nothing.
bool ParseFilterPrefix(std::u16string_view name, std::u16string& value);

// False for a text with other characters than digits, blanks and ",;-". "0" alone is a range only
// when zero is a value. Numbers that are too large count as the largest one.
bool ParseRanges(std::vector<ValueRange>& ranges, std::u16string_view text, bool isHexadecimal,
                 bool isZeroValue);
// Throws when the text is no list of ranges.
bool IsInRanges(std::uint64_t value, std::u16string_view text, bool isHexadecimal,
                bool isZeroValue);

// File times. A "-" at the start or the end of the text leaves that end of every window open.
bool ParseDateRanges(std::vector<ValueRange>& ranges, std::u16string_view text);
bool IsInDateRanges(std::uint64_t time, const std::vector<ValueRange>& ranges);

// "*" stands for any run of characters and "?" for one; case does not matter.
bool MatchWildcard(std::u16string_view text, std::u16string_view mask);

// Empty items are kept.
std::vector<std::u16string> SplitFilterList(std::u16string_view text);
bool StartsWithNoCase(std::u16string_view text, std::u16string_view start);

}  // namespace bl::ipm
