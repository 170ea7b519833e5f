/*
 * Checks the conversions between UTF-8 and UTF-16 by a round trip of code points at varying places
 * in a text, by exact bytes for surrogate pairs and lone halves, and by malformed input that must
 * be refused.
 */
#include "qon/utf.h"

#include <gtest/gtest.h>

namespace qon {
namespace {

std::u16string Units(char32_t c) {
  if (c < 0x10000) return {static_cast<char16_t>(c)};
  // 0xD7C0 is 0xD800 less 0x40, which is 0x10000 >> 10. U+1F600 gives 0xD7C0 + 0x7D = 0xD83D and
  // 0xDC00 + 0x200 = 0xDE00.
  return {static_cast<char16_t>(0xD7C0 + (c >> 10)), static_cast<char16_t>(0xDC00 + (c & 0x3FF))};
}

TEST(Utf, EveryCodePointSurvivesAmongOthers) {
  for (char32_t c = 0; c < 0x110000; c += c < 0x11000 ? 1 : 251) {
    // The ASCII before and after puts the character at other places of a block.
    const std::u16string text = u"12345678abc" + Units(c) + u"\u0416 " + Units(c) + u"12345678";
    const std::string utf8 = ToUtf8(text);
    const std::size_t bytes = c < 0x80 ? 1 : c < 0x800 ? 2 : c < 0x10000 ? 3 : 4;
    // The 22 bytes are 11 before, two for U+0416, one space and 8 behind.
    ASSERT_EQ(utf8.size(), 22 + 2 * bytes) << std::uint32_t{c};
    ASSERT_EQ(FromUtf8(utf8), text) << std::uint32_t{c};
  }
  EXPECT_EQ(ToUtf8(u"\u00E9 \U0001F600"), "\xC3\xA9 \xF0\x9F\x98\x80");
  EXPECT_EQ(ToUtf8(u""), "");
  // Halves in the wrong order are two characters of their own.
  const char16_t halves[] = {0xDE00, 0xD83D, 0xD83D, 0xDE00, 0xD83D};
  EXPECT_EQ(ToUtf8({halves, 5}), "\xED\xB8\x80\xED\xA0\xBD\xF0\x9F\x98\x80\xED\xA0\xBD");
}

TEST(Utf, RefusesBrokenUtf8) {
  for (const std::string_view broken :
       {"\x80", "\xC3", "\xC3(", "\xC0\x80", "\xC1\xBF", "\xE2\x82", "\xE2(\xA1", "\xE0\x80\x80",
        "\xF0\x9F\x98", "\xF0\x80\x80\x80", "\xF4\x90\x80\x80", "\xF5\x80\x80\x80", "\xFF"}) {
    EXPECT_FALSE(TryFromUtf8(std::string("12345678") + std::string(broken)));
    EXPECT_THROW(FromUtf8(std::string(broken) + "12345678"), std::bad_cast);
  }
}

}  // namespace
}  // namespace qon
