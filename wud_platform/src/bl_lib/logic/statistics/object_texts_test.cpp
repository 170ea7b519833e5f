/*
 * Runs the text helpers over tables of accepted and refused inputs. The refused ones mostly miss a
 * single condition, which shows the check that a change has broken.
 */
#include "object_texts.h"

#include <gtest/gtest.h>

#include "qon/utf.h"

namespace bl {
namespace {

TEST(ObjectTexts, KnowPaths) {
  EXPECT_EQ(FileNameOf(u"C:\\a/b.exe"), u"b.exe");
  EXPECT_EQ(FileNameOf(u"b.exe"), u"b.exe");
  EXPECT_EQ(FileNameOf(u"C:\\a\\"), u"");

  for (const char16_t* local : {u"c:\\a.js", u"Z:/", u"file:///C:/a.js", u"FILE:C:\\a.js",
                                u"ms-its:C:\\a.chm", u"mk:@MSITStore:file:\\\\d:/a.chm"}) {
    EXPECT_TRUE(IsLocalFilePath(local)) << qon::ToUtf8(local);
  }
  // "c:a" lacks the separator, "\\\\server\\a.js" and "1:\\a" a drive letter, and "file:" has
  // nothing left after its prefix.
  for (const char16_t* other : {u"", u"c:", u"c:a", u"file:", u"\\\\server\\a.js", u"1:\\a",
                                u"http://c:/a", u"ms-its:mk:@MSITStore:C:\\a.chm"}) {
    EXPECT_FALSE(IsLocalFilePath(other)) << qon::ToUtf8(other);
  }
}

TEST(ObjectTexts, SplitTheNumberOffAName) {
  using namespace std::literals;
  const struct {
    // Views made by the sv literal keep the zeros at the end, which a plain pointer would cut off.
    std::u16string_view text;
    int index;  // -1 for none
  } cases[] = {{u"page[7]"sv, 7},          {u"page[12345678]\0\0"sv, 12345678},
               {u"page[123456789]"sv, -1}, {u"page[1x2]"sv, 12},
               {u"page[]"sv, -1},          {u"page]"sv, -1},
               {u"page[1]a"sv, -1},        {u""sv, -1}};
  for (const auto& [text, index] : cases) {
    const auto split = SplitIndexedName(text);
    EXPECT_EQ(split ? static_cast<int>(split->index) : -1, index) << qon::ToUtf8(text);
    if (split) {
      EXPECT_EQ(split->name, u"page");
    }
  }
}

TEST(ObjectTexts, ReadDigits) {
  // Bytes other than 0 at the start prove that the missing ones are cleared.
  std::array<std::uint8_t, 8> bytes{1, 1, 1};
  EXPECT_EQ(ParseHexText(u"0A0b", bytes), qon::sOk);
  EXPECT_EQ(bytes, (std::array<std::uint8_t, 8>{0x0A, 0x0B}));
  // Ten bytes of digits, of which the last two are dropped.
  EXPECT_EQ(ParseHexText(u"0102030405060708090A", bytes), qon::sOk);
  EXPECT_EQ(bytes, (std::array<std::uint8_t, 8>{1, 2, 3, 4, 5, 6, 7, 8}));
  EXPECT_EQ(ParseHexText(u"0G", bytes), qon::eUnspecified);
  EXPECT_TRUE(IsHexText(u"09afAF"));
  // The last text has an even length, but its second character is a full-width digit, which does
  // not count.
  for (const char16_t* other : {u"", u"123", u"1g", u"1\uFF11"}) EXPECT_FALSE(IsHexText(other));
}

}  // namespace
}  // namespace bl
