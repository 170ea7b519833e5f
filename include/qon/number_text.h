// Numbers as wide text, and the text forms of ids.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <string>

namespace qon {

enum class Adjustment { kRight, kInternal, kLeft };

struct NumberFormat {
  std::uint32_t width = 0;
  std::uint32_t base = 10;  // 2 to 36
  char16_t fill = u' ';
  Adjustment adjustment = Adjustment::kRight;
  bool showBase = false;
};

void AppendNumber(std::u16string& target, std::uint64_t value, const NumberFormat& format = {});

// -1 for a unit that is no hexadecimal digit.
constexpr int HexDigitValue(char16_t unit) {
  if (unit >= u'0' && unit <= u'9') return unit - u'0';
  if (unit >= u'a' && unit <= u'f') return unit - u'a' + 10;
  return unit >= u'A' && unit <= u'F' ? unit - u'A' + 10 : -1;
}

// "0x" and eight lower-case digits, as traces and descriptions show ids and codes.
std::u16string HexText16(std::uint32_t value);

// A new id, which nobody can guess.
std::array<std::uint8_t, 16> CreateGuid();
// The 16 bytes in their stored order: nothing is reordered as in the registry's form.
std::u16string GuidToString(std::span<const std::uint8_t, 16> id);
// The same way back, with or without braces. Nothing for any other text.
std::optional<std::array<std::uint8_t, 16>> ParseGuid(std::u16string text);

}  // namespace qon
