/*
 * Turns integers and 16-byte ids into UTF-16 text, and id text back into bytes. Numbers go through
 * one formatter that appends to the caller's string. Parsing leans on printing: it collects the
 * digits loosely, prints the result and accepts the input only if both texts agree.
 */
#include "qon/number_text.h"

#include <unistd.h>

#include <charconv>
#include <cstdlib>
#include <string_view>

namespace qon {

void AppendNumber(std::u16string& target, std::uint64_t value, const NumberFormat& format) {
  // Base 2 needs the most room, 64 digits for a 64-bit value, so the conversion cannot run out of
  // space.
  char digits[64];
  const char* const end =
      std::to_chars(digits, std::end(digits), value, static_cast<int>(format.base)).ptr;
  std::u16string_view prefix;
  if (format.showBase && format.base == 16) prefix = u"0x";
  if (format.showBase && format.base == 8) prefix = u"0";

  const std::size_t length = prefix.size() + (end - digits);
  // Compared before subtracting, since the unsigned difference would wrap for text longer than the
  // width.
  const std::size_t padding = format.width > length ? format.width - length : 0;
  if (format.adjustment == Adjustment::kRight) target.append(padding, format.fill);
  target += prefix;
  if (format.adjustment == Adjustment::kInternal) target.append(padding, format.fill);
  target.append(static_cast<const char*>(digits), end);
  if (format.adjustment == Adjustment::kLeft) target.append(padding, format.fill);
}

std::u16string HexText16(std::uint32_t value) {
  std::u16string text = u"0x";
  // The prefix is already in the text, so the width of 8 covers the digits alone.
  AppendNumber(text, value, {.width = 8, .base = 16, .fill = u'0'});
  return text;
}

std::u16string GuidToString(std::span<const std::uint8_t, 16> id) {
  constexpr const char* kDigits = "0123456789ABCDEF";
  std::u16string text;
  text.reserve(36);
  for (std::size_t i = 0; i < id.size(); ++i) {
    if (i == 4 || i == 6 || i == 8 || i == 10) text += u'-';
    text += kDigits[id[i] >> 4];
    text += kDigits[id[i] & 15];
  }
  return text;
}

std::optional<std::array<std::uint8_t, 16>> ParseGuid(std::u16string text) {
  std::erase_if(text, [](char16_t unit) { return unit == u'{' || unit == u'}'; });
  std::array<std::uint8_t, 16> id{};
  std::size_t digits = 0;
  for (const char16_t unit : text) {
    if (unit == u'-') continue;
    const int digit = HexDigitValue(unit);
    // Stopping at a 33rd digit keeps the index below within the 16 bytes.
    if (digit < 0 || digits == 2 * id.size()) return std::nullopt;
    id[digits / 2] = static_cast<std::uint8_t>(id[digits / 2] << 4 | digit);
    ++digits;
  }
  // Whatever is not in its place changes the text.
  const std::u16string written = GuidToString(id);
  // Setting bit 0x20 lowers the printed A to F, so either case matches; digits and hyphens already
  // have that bit.
  const auto isSame = [](char16_t a, char16_t b) { return a == b || a == (b | 0x20); };
  if (!std::equal(text.begin(), text.end(), written.begin(), written.end(), isSame)) {
    return std::nullopt;
  }
  return id;
}

std::array<std::uint8_t, 16> CreateGuid() {
  std::array<std::uint8_t, 16> id;
  if (::getentropy(id.data(), id.size()) != 0) std::abort();
  // The bits by which random ids are known.
  id[6] = static_cast<std::uint8_t>((id[6] & 0x0F) | 0x40);
  id[8] = static_cast<std::uint8_t>((id[8] & 0x3F) | 0x80);
  return id;
}

}  // namespace qon
