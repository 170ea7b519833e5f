// Conversions between byte texts and wide texts in which each byte stands for the UTF-16 unit of
// the same value. Texts that are UTF-8 go through utf.h.
#pragma once

#include <algorithm>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>

#include "qon/result.h"
#include "qon/utf.h"

namespace qon {
namespace text {

// These write from `offset` on, where the target ends afterwards. They take standard and framework
// strings, never throw, and leave the target alone when they fail.
template <class Unit, class Target>
result_t CopyUnits(std::basic_string_view<Unit> text, Target& target, std::size_t offset = 0) {
  try {
    target.resize(offset + text.size());
  } catch (...) {
    return eOutOfMemory;
  }
  std::transform(text.begin(), text.end(), target.data() + offset,
                 [](Unit unit) { return static_cast<std::make_unsigned_t<Unit>>(unit); });
  return sOk;
}

template <class Wide>
result_t MultiByteToUtf16(std::string_view text, Wide& target, std::size_t offset = 0) {
  return CopyUnits(text, target, offset);
}

// Fails for units above 0xFF.
template <class Narrow>
result_t Utf16ToMultiByte(std::u16string_view text, Narrow& target, std::size_t offset = 0) {
  const bool fits = std::all_of(text.begin(), text.end(), [](char16_t c) { return c <= 0xFF; });
  return fits ? CopyUnits(text, target, offset) : eInvalidArgument;
}

}  // namespace text

// A new string of any kind from text of any kind; std::bad_cast when it cannot be converted.
template <class Target>
Target string_cast(std::string_view text) {
  Target result;
  if constexpr (sizeof(*result.data()) == sizeof(char)) {
    result.assign(text.data(), text.size());
  } else if (!QON_SUCCEEDED(text::MultiByteToUtf16(text, result))) {
    throw BadCast();
  }
  return result;
}
template <class Target>
Target string_cast(std::u16string_view text) {
  Target result;
  if constexpr (sizeof(*result.data()) == sizeof(char16_t)) {
    result.assign(text.data(), text.size());
  } else if (!QON_SUCCEEDED(text::Utf16ToMultiByte(text, result))) {
    throw BadCast();
  }
  return result;
}

// With "=" padding, without line breaks.
std::string Base64Encode(std::span<const std::uint8_t> bytes);

// A short hash of names and texts: the CRC-32 register without the usual inversions at the start
// and the end. Callers start from 0.
std::uint32_t Crc32Update(std::span<const std::uint8_t> bytes, std::uint32_t start);

}  // namespace qon
