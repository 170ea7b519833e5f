/*
 * Checks number formatting against a table of values and formats, then the text form of ids in
 * both directions. Ids are tried with braces, with mixed case and with small deviations that must
 * be refused.
 */
#include "qon/number_text.h"

#include <gtest/gtest.h>

namespace qon {
namespace {

TEST(NumberText, FollowsItsFormat) {
  struct Case {
    std::uint64_t value;
    NumberFormat format;
    const char16_t* text;
  };
  // With 31 in base 16 and its prefix, the text takes 4 units, so a width of 6 adds 2 fills:
  // before the prefix when right-adjusted, after it when internal.
  const Case cases[] = {
      {0, {}, u"0"},
      {255, {.width = 4, .base = 16, .fill = u'0'}, u"00ff"},
      {~std::uint64_t{0},
       {.base = 2},
       u"11111111111111111111111111111111"
       "11111111111111111111111111111111"},
      {35, {.width = 3, .base = 36}, u"  z"},
      {31, {.width = 6, .base = 16, .showBase = true}, u"  0x1f"},
      {31,
       {.width = 6,
        .base = 16,
        .fill = u'0',
        .adjustment = Adjustment::kInternal,
        .showBase = true},
       u"0x001f"},
      {8,
       {.width = 4, .base = 8, .fill = u'.', .adjustment = Adjustment::kLeft, .showBase = true},
       u"010."},
      {12345, {.width = 2}, u"12345"},
  };
  for (const Case& c : cases) {
    // Existing text shows that the number is appended and does not count towards the width.
    std::u16string text = u"=";
    AppendNumber(text, c.value, c.format);
    EXPECT_EQ(text, std::u16string(u"=") + c.text);
  }
  EXPECT_EQ(HexText16(0x0FF1D94D), u"0x0ff1d94d");
}

TEST(NumberText, KeepsTheStoredOrderOfIdentifiers) {
  const std::array<std::uint8_t, 16> id = {0x00, 0x11, 0x22, 0x33, 0x44, 0x55, 0x66, 0x77,
                                           0x88, 0x99, 0xAA, 0xBB, 0xCC, 0xDD, 0xEE, 0xFF};
  EXPECT_EQ(GuidToString(id), u"00112233-4455-6677-8899-AABBCCDDEEFF");
  EXPECT_EQ(ParseGuid(u"{00112233-4455-6677-8899-aabbccddeeFF}"), id);
  // In turn: empty, one digit short, a hyphen one place early, a non-digit, and one digit too
  // many.
  for (const char16_t* other :
       {u"", u"00112233-4455-6677-8899-AABBCCDDEEF", u"0011223-34455-6677-8899-AABBCCDDEEFF",
        u"00112233-4455-6677-8899-AABBCCDDEEFG", u"00112233-4455-6677-8899-AABBCCDDEEFF0"}) {
    EXPECT_FALSE(ParseGuid(other));
  }
}

}  // namespace
}  // namespace qon
