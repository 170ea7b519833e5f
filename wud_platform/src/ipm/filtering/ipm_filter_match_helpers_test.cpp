#include "ipm_filter_match_helpers.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "qon/datetime.h"
#include "qon/exception.h"
#include "qon/utf.h"

namespace bl::ipm {
namespace {

// "low-high" of each range, "*" for the largest number, "error" for what is no list of ranges.
std::string Text(bool isParsed, const std::vector<ValueRange>& ranges) {
  if (!isParsed) return "error";
  const auto number = [](std::uint64_t n) { return ~n ? std::to_string(n) : "*"; };
  std::string text;
  for (const auto& [low, high] : ranges) text += number(low) + '-' + number(high) + ' ';
  return text;
}

TEST(FilterValues, Ranges) {
  const struct {
    const char16_t* text;
    const char* decimal;
    const char* hexadecimal;
  } cases[] = {
      {u"", "", ""},
      {u"5", "5-5 ", "5-5 "},
      {u"3-7", "3-7 ", "3-7 "},
      {u"7-3", "7-7 ", "7-7 "},
      {u"5-", "5-* ", "5-* "},
      {u"-5", "0-5 ", "0-5 "},
      {u"1,,2", "1-1 2-2 ", "1-1 2-2 "},
      {u"1;2", "1-1 2-2 ", "1-1 2-2 "},
      {u"1 2", "2-2 ", "2-2 "},
      {u"1-2\t3", "1-3 ", "1-3 "},
      {u"0", "", ""},
      {u"0-0", "", ""},
      {u"ff", "", "255-255 "},
      {u"12ab", "12-12 ", "4779-4779 "},
      {u"0x10", "error", "error"},
      {u"1.5", "error", "error"},
      {u"99999999999999999999", "*-* ", "*-* "},
  };
  for (const auto& [text, decimal, hexadecimal] : cases) {
    std::vector<ValueRange> ranges;
    bool isParsed = ParseRanges(ranges, text, false, false);
    EXPECT_EQ(Text(isParsed, ranges), decimal) << qon::ToUtf8(text);
    ranges.clear();
    isParsed = ParseRanges(ranges, text, true, false);
    EXPECT_EQ(Text(isParsed, ranges), hexadecimal) << qon::ToUtf8(text);
  }
  for (const char16_t* zero : {u"0", u"0-0", u"ab"}) {
    std::vector<ValueRange> ranges;
    EXPECT_EQ(Text(ParseRanges(ranges, zero, false, true), ranges), "0-0 ");
  }
  EXPECT_THROW(IsInRanges(1, u"one", false, true), qon::RuntimeError);
}

TEST(FilterValues, WindowsOfTime) {
  using qon::in_file_time::kSecond;
  constexpr std::uint64_t k2015 = 130645440000000000;
  constexpr std::uint64_t k2099 = 157168512000000000;
  const std::string open = std::to_string(kEndOfTime);
  const auto range = [](auto low, auto high) {
    const auto text = [](auto n) {
      if constexpr (std::is_integral_v<decltype(n)>)
        return std::to_string(n);
      else
        return n;
    };
    return text(low) + '-' + text(high) + ' ';
  };
  const struct {
    const char16_t* text;
    std::string ranges;
  } cases[] = {
      {u"2015-01-01T00:00:00Z-2015-01-01T00:00:05", range(k2015, k2015 + 5 * kSecond)},
      {u"2015-01-01T00:00:05Z - 2015-01-01T00:00:00Z", range(k2015, k2015 + 5 * kSecond)},
      {u"2015-01-01T00:00:00Z-2099-01-18T00:00:00Z", range(k2015, k2099)},
      {u"2015-01-01T00:00:00Z-", range(k2015, open)},
      {u"-2015-01-01T00:00:0567Z", range(0, k2015 + 5 * kSecond)},
      {u"-2014-13-00T24:00:00Z", range(0, k2015)},
      {u"-0000-01-01T00:00:00Z", range(0, 0)},
      {u"2015-01-01T00:00:00Z-2016-01-01T00:00:00Z;,2015-01-01T00:00:05Z-",
       range(k2015, open) + range(k2015 + 5 * kSecond, open)},
      {u"2015-01-01T00:00:00Z", "error"},
      {u"2015-01-01T00:00:00Z,2015-01-01T00:00:00Z", "error"},
      {u"2015-01-01T00:00:00Z-2015-01-01T00:00:05Z;", "error"},
      {u";2015-01-01T00:00:00Z-2015-01-01T00:00:05Z", "error"},
      {u"2015-1-1T00:00:00Z-", "error"},
      {u"", "error"},
      {u"-", "error"},
  };
  for (const auto& [text, expected] : cases) {
    std::vector<ValueRange> ranges;
    const bool isParsed = ParseDateRanges(ranges, text);
    EXPECT_EQ(Text(isParsed, ranges), expected) << qon::ToUtf8(text);
  }
}

TEST(FilterValues, Masks) {
  const struct {
    const char16_t* text;
    const char16_t* mask;
    bool matches;
  } cases[] = {{u"", u"", true},        {u"a", u"", false},         {u"", u"*", true},
               {u"ABC", u"a?c", true},  {u"a.txt", u"*.TXT", true}, {u"a.txt.bak", u"*.txt", false},
               {u"a", u"a*", true},     {u"ac", u"a?c", false},     {u"aab", u"*ab", true},
               {u"a/b", u"a\\b", false}};
  for (const auto& [text, mask, matches] : cases) {
    EXPECT_EQ(MatchWildcard(text, mask), matches) << qon::ToUtf8(text) << " " << qon::ToUtf8(mask);
  }
}

TEST(FilterValues, Prefixes) {
  const struct {
    const char16_t* value;
    const char* result;
  } cases[] = {{u"x", "x"},
               {u"!x", "not x"},
               {u"!!x", "not !x"},
               {u"\\!x", "!x"},
               {u"\\\\x", "\\x"},
               {u"!\\\\x", "not \\x"},
               {u"", "Filter 'Name' is empty"},
               {u"!", "Failed to parse filter 'Name' with value '!'"},
               {u"\\x", "Failed to parse filter 'Name' with value '\\x'"},
               {u"!\\", "Failed to parse filter 'Name' with value '!\\'"}};
  for (const auto& [value, expected] : cases) {
    std::u16string parsed = value;
    std::string result;
    try {
      result = ParseFilterPrefix(u"Name", parsed) ? "not " : "";
      result += qon::ToUtf8(parsed);
    } catch (const qon::CheckFailedException& e) {
      result = qon::ToUtf8(e.Message());
    }
    EXPECT_EQ(result, expected);
  }
}

}  // namespace
}  // namespace bl::ipm
