#include "qon/text.h"

#include <gtest/gtest.h>

namespace qon {
namespace {

std::span<const std::uint8_t> Bytes(std::string_view text) {
  return {reinterpret_cast<const std::uint8_t*>(text.data()), text.size()};
}

TEST(StringCast, MapsEachByteToTheUnitOfItsValue) {
  std::string bytes;
  std::u16string units;
  for (int i = 0; i < 256; ++i) bytes += static_cast<char>(i), units += static_cast<char16_t>(i);
  EXPECT_EQ(string_cast<std::u16string>(bytes), units);
  EXPECT_EQ(string_cast<std::string>(units), bytes);
  EXPECT_EQ(string_cast<std::string>(u""), "");
  EXPECT_THROW(string_cast<std::string>(u"\u03A9"), std::bad_cast);
}

TEST(TextConversion, WritesFromTheOffset) {
  std::u16string wide = u"ab";
  EXPECT_EQ(text::MultiByteToUtf16("\xC3\xA9", wide, 3), sOk);
  EXPECT_EQ(wide, std::u16string(u"ab\0\u00C3\u00A9", 5));
  std::string narrow = "kept";
  EXPECT_EQ(text::Utf16ToMultiByte(u"x\u0100", narrow, 1), eInvalidArgument);
  EXPECT_EQ(narrow, "kept");
  EXPECT_EQ(text::Utf16ToMultiByte(u"x", narrow, 1), sOk);
  EXPECT_EQ(narrow, "kx");
  EXPECT_EQ(text::MultiByteToUtf16("x", wide, wide.max_size()), eOutOfMemory);
}

TEST(Base64, PadsTheLastGroup) {
  const std::pair<std::string_view, const char*> cases[] = {
      {"", ""},        {"f", "Zg=="},        {"fo", "Zm8="},
      {"foo", "Zm9v"}, {"foob", "Zm9vYg=="}, {"\xFB\xFF\xFE", "+//+"}};
  for (const auto& [bytes, text] : cases) EXPECT_EQ(Base64Encode(Bytes(bytes)), text);
}

TEST(Crc32, IsTheRegisterWithoutInversions) {
  EXPECT_EQ(Crc32Update(Bytes("abc"), 0), 0xCA6598D0u);
  EXPECT_EQ(Crc32Update(Bytes("bc"), Crc32Update(Bytes("a"), 0)), 0xCA6598D0u);
  EXPECT_EQ(Crc32Update({}, 0x1234), 0x1234u);
}

}  // namespace
}  // namespace qon
