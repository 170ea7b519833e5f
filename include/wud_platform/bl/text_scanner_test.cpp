#include "wud_platform/bl/text_scanner.h"

#include <gtest/gtest.h>

#include <stdexcept>
#include <vector>

namespace bl {
namespace {

TEST(TextScanner, SplitsIntoLines) {
  const auto split = [](std::u16string_view text) {
    std::vector<std::u16string> lines;
    while (const auto line = TakeLine(text)) lines.emplace_back(*line);
    return lines;
  };
  using Lines = std::vector<std::u16string>;
  EXPECT_EQ(split(u"one\r\n \ttwo"), (Lines{u"one", u"two"}));
  EXPECT_EQ(split(u"one\rtwo\r\n"), (Lines{u"one", u"two"}));
  EXPECT_EQ(split(u"one\ntwo"), (Lines{u"one\ntwo"}));
  EXPECT_EQ(split(u"\r\n\r\nx"), (Lines{u"", u"", u"x"}));
  EXPECT_EQ(split(u""), Lines{});
}

TEST(TextScanner, TakesIntegers) {
  const struct {
    const char16_t* text;
    std::int32_t value;
    const char16_t* rest;
  } cases[] = {
      {u" -17a", -17, u"a"}, {u"+5", 5, u""},           {u"\t8 9", 8, u" 9"},
      {u"x1", 0, u"x1"},     {u"4294967297 ", 1, u" "},  // wraps: it is not checked
  };
  for (const auto& [text, value, rest] : cases) {
    std::u16string_view left = text;
    EXPECT_EQ(TakeInteger(left), value);
    EXPECT_EQ(left, rest);
  }
  std::u16string_view text = u"bl: -3";
  SkipToNumber(text);
  EXPECT_EQ(text, u"-3");
  text = u"none";
  SkipToNumber(text);
  EXPECT_EQ(text, u"");
}

TEST(TextScanner, ParsesWholeTexts) {
  EXPECT_EQ(ParseUnsigned(u"\r\n15 minutes"), 15u);
  EXPECT_EQ(ParseUnsigned(u"minutes"), 0u);
  EXPECT_EQ(ParseUnsigned(u"4294967296"), 0xFFFFFFFFu);
  EXPECT_EQ(ParseUnsigned(u"-1"), 0xFFFFFFFFu);

  EXPECT_EQ(ParseUnsigned64(u"18446744073709551615"), ~0ull);
  EXPECT_THROW(ParseUnsigned64(u"18446744073709551616"), std::out_of_range);
  EXPECT_THROW(ParseUnsigned64(u""), std::invalid_argument);
  EXPECT_THROW(ParseUnsigned64(u"\u0661"), std::invalid_argument);
}

}  // namespace
}  // namespace bl
