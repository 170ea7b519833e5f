#include "qon/text.h"

#include <zlib.h>

namespace qon {

std::string Base64Encode(std::span<const std::uint8_t> bytes) {
  constexpr const char* kAlphabet =
      "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
  std::string text((bytes.size() + 2) / 3 * 4, '=');
  char* out = text.data();
  for (; !bytes.empty(); out += 4) {
    const std::size_t count = std::min<std::size_t>(bytes.size(), 3);
    std::uint32_t group = 0;
    for (std::size_t i = 0; i < 3; ++i) group = group << 8 | (i < count ? bytes[i] : 0);
    for (std::size_t i = 0; i <= count; ++i) out[i] = kAlphabet[group >> (18 - 6 * i) & 63];
    bytes = bytes.subspan(count);
  }
  return text;
}

std::uint32_t Crc32Update(std::span<const std::uint8_t> bytes, std::uint32_t start) {
  // zlib answers a null pointer with its start value instead of the one that it was given.
  if (bytes.empty()) return start;
  return ~static_cast<std::uint32_t>(::crc32_z(~start, bytes.data(), bytes.size()));
}

}  // namespace qon
