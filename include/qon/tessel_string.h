// The older framework's way with texts: operations on ranges that answer with codes in place of
// exceptions, and buffers that hold a text in another code page. The texts themselves are plain
// std::u16string.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "qon/result.h"

namespace ts {

using qon::result_t;

// As a count: up to the end of the text.
inline constexpr std::uint32_t kToEnd = 0xFFFF;
inline constexpr result_t eOutOfRange = qon::Code(0x80064001);

// Makes a real count of `kToEnd` and tells whether the range lies in a text of this size.
bool CheckRange(std::size_t size, std::uint32_t position, std::uint32_t& count);

// After a failure the text is as it was.
result_t Erase(std::u16string& text, std::uint32_t position, std::uint32_t count = kToEnd);
result_t Assign(std::u16string& text, std::u16string_view source, std::uint32_t position = 0,
                std::uint32_t count = kToEnd);

// From the start to the end, so that what was put in is not looked at again. "Not found" when there
// was nothing to replace.
result_t ReplaceAll(std::u16string& text, std::u16string_view what, std::u16string_view with);

enum CodePage : std::int32_t {
  kUtf16 = 1200,
  kNarrow = -12,  // one byte a character; those without one become '?'
  kUtf8 = -14,
};

// Texts of up to 255 bytes need no memory but the buffer's own.
class CodePageBuffer {
 public:
  CodePageBuffer() = default;
  CodePageBuffer(const CodePageBuffer&) = delete;

  result_t Fill(std::u16string_view text, CodePage codePage, std::uint32_t position = 0,
                std::uint32_t count = kToEnd);

  // The bytes end with a zero that the size does not count.
  const char* Data() const { return m_data; }
  std::size_t Size() const { return m_size; }
  std::size_t Capacity() const { return m_capacity; }

 private:
  result_t MakeRoom(std::size_t size);

  std::array<char, 256> m_own{};
  std::unique_ptr<char[]> m_heap;
  char* m_data = m_own.data();
  std::size_t m_size = 0;
  std::size_t m_capacity = m_own.size();
};

}  // namespace ts
