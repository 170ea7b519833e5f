// What binary files of settings are made of: numbers in groups of seven bits, the lowest first, and
// bytes behind their length.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace fake {

inline void WriteNumber(std::uint64_t number, std::string& out) {
  for (; number >= 0x80; number >>= 7) out += static_cast<char>(number | 0x80);
  out += static_cast<char>(number);
}

inline void WriteBytes(std::string_view bytes, std::string& out) {
  WriteNumber(bytes.size(), out);
  out += bytes;
}

// What a length says is believed only as far as there are bytes: nothing is allocated ahead of
// them.
class CountedInput {
 public:
  explicit CountedInput(std::string_view bytes) : m_rest(bytes) {}

  bool IsEmpty() const { return m_rest.empty(); }

  bool ReadNumber(std::uint64_t& number) {
    number = 0;
    for (int shift = 0; shift < 64 && !m_rest.empty(); shift += 7) {
      const auto byte = static_cast<std::uint8_t>(m_rest.front());
      m_rest.remove_prefix(1);
      number |= static_cast<std::uint64_t>(byte & 0x7F) << shift;
      if (byte < 0x80) return true;
    }
    return false;
  }

  bool ReadBytes(std::string_view& bytes) {
    std::uint64_t size = 0;
    if (!ReadNumber(size) || size > m_rest.size()) return false;
    bytes = m_rest.substr(0, size);
    m_rest.remove_prefix(size);
    return true;
  }

 private:
  std::string_view m_rest;
};

}  // namespace fake
