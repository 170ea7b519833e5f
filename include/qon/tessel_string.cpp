/*
 * Works on ranges of UTF-16 texts and writes them out in other code pages. Each operation on a
 * range has CheckRange settle the count before it touches anything. A buffer is filled in a fixed
 * order: measure, make room, convert, terminate; so SizeIn and Convert must agree on the number of
 * bytes.
 */
#include "qon/tessel_string.h"

#include <algorithm>
#include <cstring>
#include <new>

#include "qon/utf.h"

namespace ts {
namespace {

std::size_t SizeIn(CodePage codePage, std::u16string_view text) {
  return codePage == kUtf8    ? qon::Utf8Length(text)
         : codePage == kUtf16 ? 2 * text.size()
                              : text.size();
}

void Convert(std::u16string_view text, CodePage codePage, char* out) {
  if (codePage == kUtf8) {
    qon::text::EncodeUtf8(text, out);
  } else if (codePage == kUtf16) {
    // An empty view may hold a null pointer, which memcpy must not be given.
    if (!text.empty()) std::memcpy(out, text.data(), 2 * text.size());
  } else {
    std::transform(text.begin(), text.end(), out,
                   [](char16_t c) { return c <= 0xFF ? static_cast<char>(c) : '?'; });
  }
}

}  // namespace

bool CheckRange(std::size_t size, std::uint32_t position, std::uint32_t& count) {
  // Comes first because `size - position` would wrap around below. A position right at the end is
  // allowed and leaves a count of 0.
  if (position > size) return false;
  if (count == kToEnd) count = static_cast<std::uint32_t>(size - position);
  return count <= size - position;
}

result_t Erase(std::u16string& text, std::uint32_t position, std::uint32_t count) {
  if (!CheckRange(text.size(), position, count)) return eOutOfRange;
  text.erase(position, count);
  return qon::sOk;
}

result_t Assign(std::u16string& text, std::u16string_view source, std::uint32_t position,
                std::uint32_t count) {
  if (!CheckRange(source.size(), position, count)) return eOutOfRange;
  try {
    text.assign(source.data() + position, count);
    return qon::sOk;
  } catch (const std::bad_alloc&) {
    return qon::eOutOfMemory;
  }
}

result_t ReplaceAll(std::u16string& text, std::u16string_view what, std::u16string_view with) {
  // An empty text would be found at every position, so it counts as not found.
  std::size_t position = what.empty() ? text.npos : text.find(what);
  if (position == text.npos) return qon::eNotFound;
  // Goes on behind the inserted text: with "a" replaced by "aa", "aa" is changed at 0 and at 2 and
  // ends as "aaaa".
  for (; position != text.npos; position = text.find(what, position + with.size())) {
    text.replace(position, what.size(), with);
  }
  return qon::sOk;
}

result_t CodePageBuffer::MakeRoom(std::size_t size) {
  if (size <= m_capacity) return qon::sOk;
  // The old bytes are not copied, since Fill writes everything anew. They are let go only after
  // the new memory is there, so a failure leaves the buffer as it was.
  std::unique_ptr<char[]> heap(new (std::nothrow) char[size]);
  if (!heap) return qon::eOutOfMemory;
  m_heap = std::move(heap);
  m_data = m_heap.get();
  m_capacity = size;
  return qon::sOk;
}

result_t CodePageBuffer::Fill(std::u16string_view text, CodePage codePage, std::uint32_t position,
                              std::uint32_t count) {
  if (!CheckRange(text.size(), position, count)) return eOutOfRange;
  const std::u16string_view range = text.substr(position, count);
  const std::size_t size = SizeIn(codePage, range);
  // UTF-16 needs a zero of two bytes: "b" takes 2 bytes and room for 4.
  const std::size_t terminator = codePage == kUtf16 ? 2 : 1;
  const result_t result = MakeRoom(size + terminator);
  if (!qon::QON_SUCCEEDED(result)) return result;
  Convert(range, codePage, m_data);
  std::memset(m_data + size, 0, terminator);
  m_size = size;
  return qon::sOk;
}

}  // namespace ts
