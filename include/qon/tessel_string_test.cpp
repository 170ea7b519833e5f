/*
 * Tests the range operations by tables of cases, and one buffer through a row of fills. The buffer
 * is reused on purpose, so that later checks also show what earlier fills left behind.
 */
#include "qon/tessel_string.h"

#include <gtest/gtest.h>

namespace ts {
namespace {

TEST(TesselString, RefusesRangesOutsideOfTheText) {
  struct Case {
    std::uint32_t position, count;
    result_t result;
    // The text expected afterwards; for a refused range it is all of "abcd".
    std::u16string left;
  };
  const Case cases[] = {
      {0, kToEnd, 0, u""},
      {2, kToEnd, 0, u"ab"},
      {1, 2, 0, u"ad"},
      {4, kToEnd, 0, u"abcd"},
      {5, kToEnd, eOutOfRange, u"abcd"},
      {3, 2, eOutOfRange, u"abcd"},
  };
  for (const Case& one : cases) {
    std::u16string text = u"abcd";
    EXPECT_EQ(Erase(text, one.position, one.count), one.result);
    EXPECT_EQ(text, one.left);
  }
  std::u16string text = u"kept";
  EXPECT_EQ(Assign(text, u"ab", 3), eOutOfRange);
  EXPECT_EQ(text, u"kept");
  // The source lies inside the text that is overwritten, and the right two characters must still
  // arrive.
  EXPECT_EQ(Assign(text, text, 1, 2), 0);
  EXPECT_EQ(text, u"ep");
  EXPECT_EQ(Assign(text, u""), 0);
  EXPECT_EQ(text, u"");
}

// The second case would never end if inserted text were searched again.
TEST(TesselString, ReplacesWhatItFinds) {
  const struct {
    std::u16string text, what, with, replaced;
    result_t result;
  } cases[] = {{u"a/b/", u"/", u"\\", u"a\\b\\", qon::sOk},
               {u"aa", u"a", u"aa", u"aaaa", qon::sOk},
               {u"{a}", u"}", u"", u"{a", qon::sOk},
               {u"ab", u"/", u"x", u"ab", qon::eNotFound},
               {u"ab", u"", u"x", u"ab", qon::eNotFound}};
  for (const auto& c : cases) {
    std::u16string text = c.text;
    EXPECT_EQ(ReplaceAll(text, c.what, c.with), c.result);
    EXPECT_EQ(text, c.replaced);
  }
}

TEST(CodePageBuffer, HoldsTextsInTheirCodePages) {
  CodePageBuffer buffer;
  EXPECT_EQ(buffer.Fill(u"a\u00E9\u0416", kUtf8), 0);
  EXPECT_STREQ(buffer.Data(), "a\u00E9\u0416");
  // U+00E9 fits in one byte and keeps its value; U+0416 doesn't and becomes "?".
  EXPECT_EQ(buffer.Fill(u"a\u00E9\u0416", kNarrow), 0);
  EXPECT_STREQ(buffer.Data(), "a\xE9?");
  EXPECT_EQ(buffer.Fill(u"ab", kUtf16, 1), 0);
  EXPECT_EQ(std::string(buffer.Data(), buffer.Size()), std::string("b\0", 2));

  // With the closing zero this makes 256 bytes, exactly the buffer's own memory.
  EXPECT_EQ(buffer.Fill(std::u16string(255, u'x'), kUtf8), 0);
  EXPECT_EQ(buffer.Capacity(), 256u);  // still its own memory
  // More than 0xFFFF characters: the default count means the whole rest, not 65535 of them.
  EXPECT_EQ(buffer.Fill(std::u16string(70000, u'x'), kUtf8), 0);
  EXPECT_EQ(buffer.Size(), 70000u);
  EXPECT_EQ(buffer.Fill(u"ab", kUtf8, 3), eOutOfRange);
  // The refused range left the earlier contents in place.
  EXPECT_EQ(buffer.Size(), 70000u);
}

}  // namespace
}  // namespace ts
