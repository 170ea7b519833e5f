// The text form of digests, as traces show them.
#pragma once

#include <cstdint>
#include <span>
#include <string>

namespace bl {

// Two lower-case digits for each byte.
inline std::string HexDigits(std::span<const std::uint8_t> bytes) {
  constexpr const char* kDigits = "0123456789abcdef";
  std::string text;
  for (const std::uint8_t byte : bytes) {
    text += kDigits[byte >> 4];
    text += kDigits[byte & 15];
  }
  return text;
}

}  // namespace bl
