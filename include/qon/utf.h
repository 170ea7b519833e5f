// UTF-8 and UTF-16. A lone surrogate is carried as it stands (three bytes of its own value), so
// that any wide text survives the way there and back; broken UTF-8 is refused.
//
// Texts are taken in runs of one kind: ASCII goes eight characters at a time, and letters of two
// bytes (Greek, Cyrillic and their like) have a loop of their own.
#pragma once

#include <cstdint>
#include <cstring>
#include <optional>
#include <string>
#include <string_view>
#include <typeinfo>

namespace qon {

// For text that has no form in another encoding.
struct BadCast : std::bad_cast {
  const char* what() const noexcept override { return "bad cast"; }
};
namespace detail {

using EightBytes = std::uint8_t __attribute__((vector_size(8)));
using EightUnits = char16_t __attribute__((vector_size(16)));

// Converts whole blocks of eight ASCII characters and moves past them.
template <class FromBlock, class ToBlock, std::uint64_t notAscii, class From, class To>
void ConvertAscii(const From*& at, const From* end, To*& out) {
  constexpr std::size_t kWords = sizeof(FromBlock) / sizeof(std::uint64_t);
  for (; end - at >= 8; at += 8, out += 8) {
    std::uint64_t words[kWords];
    std::memcpy(words, at, sizeof words);
    if ((words[0] | words[kWords - 1]) & notAscii) return;
    FromBlock block;
    std::memcpy(&block, at, sizeof block);
    const auto converted = __builtin_convertvector(block, ToBlock);
    std::memcpy(out, &converted, sizeof converted);
  }
}

}  // namespace detail

// Writes the UTF-8 form of one code point.
template <class Output>
Output* EncodeCodePoint(char32_t c, Output* out) {
  if (c < 0x80) {
    *out++ = static_cast<Output>(c);
  } else if (c < 0x800) {
    *out++ = static_cast<Output>(0xC0 | c >> 6);
    *out++ = static_cast<Output>(0x80 | (c & 0x3F));
  } else if (c < 0x10000) {
    *out++ = static_cast<Output>(0xE0 | c >> 12);
    *out++ = static_cast<Output>(0x80 | (c >> 6 & 0x3F));
    *out++ = static_cast<Output>(0x80 | (c & 0x3F));
  } else {
    *out++ = static_cast<Output>(0xF0 | c >> 18);
    *out++ = static_cast<Output>(0x80 | (c >> 12 & 0x3F));
    *out++ = static_cast<Output>(0x80 | (c >> 6 & 0x3F));
    *out++ = static_cast<Output>(0x80 | (c & 0x3F));
  }
  return out;
}

// Reads one code point and moves `at` past it.
inline char32_t DecodeUtf16(const char16_t*& at, const char16_t* end) {
  const char32_t unit = *at++;
  if (unit < 0xD800 || unit > 0xDBFF || at == end || *at < 0xDC00 || *at > 0xDFFF) return unit;
  return 0x10000 + ((unit - 0xD800) << 10) + (*at++ - 0xDC00);
}

inline std::size_t Utf8Length(std::u16string_view text) {
  const auto more = [](char16_t c) { return (c >= 0x80) + (c >= 0x800); };
  const auto isSurrogate = [](char16_t c) { return (c & 0xF800) == 0xD800; };
  std::size_t length = text.size();
  std::size_t surrogates = 0;
  const char16_t* at = text.data();
  const char16_t* const end = at + text.size();
  for (; end - at >= 16; at += 16) {
    std::uint16_t blockLength = 0, blockSurrogates = 0;
    for (int i = 0; i < 16; ++i) {
      blockLength += more(at[i]);
      blockSurrogates += isSurrogate(at[i]);
    }
    length += blockLength;
    surrogates += blockSurrogates;
  }
  for (; at != end; ++at) {
    length += more(*at);
    surrogates += isSurrogate(*at);
  }
  // Until here each half of a pair counts three bytes; both together have four.
  if (surrogates > 1) {
    for (at = text.data(); at != end;) length -= DecodeUtf16(at, end) >= 0x10000 ? 2 : 0;
  }
  return length;
}

namespace text {

// Writes as many bytes as Utf8Length counts.
inline char* EncodeUtf8(std::u16string_view text, char* out) {
  const char16_t* at = text.data();
  const char16_t* const end = at + text.size();
  while (at != end) {
    detail::ConvertAscii<detail::EightUnits, detail::EightBytes, 0xFF80FF80FF80FF80>(at, end, out);
    while (at != end && *at < 0x80) *out++ = static_cast<char>(*at++);
    for (; at != end && *at >= 0x80 && *at < 0x800; ++at) {
      *out++ = static_cast<char>(0xC0 | *at >> 6);
      *out++ = static_cast<char>(0x80 | (*at & 0x3F));
    }
    while (at != end && *at >= 0x800) out = EncodeCodePoint(DecodeUtf16(at, end), out);
  }
  return out;
}

}  // namespace text

inline std::string ToUtf8(std::u16string_view text) {
  std::string result(Utf8Length(text), '\0');
  text::EncodeUtf8(text, result.data());
  return result;
}

// Nothing for text that is not UTF-8.
inline std::optional<std::u16string> TryFromUtf8(std::string_view text) {
  std::u16string result(text.size(), u'\0');
  char16_t* out = result.data();
  const auto* at = reinterpret_cast<const std::uint8_t*>(text.data());
  const std::uint8_t* const end = at + text.size();
  const auto follows = [&](int i) { return (at[i] & 0xC0) == 0x80; };
  while (at != end) {
    detail::ConvertAscii<detail::EightBytes, detail::EightUnits, 0x8080808080808080>(at, end, out);
    while (at != end && *at < 0x80) *out++ = *at++;
    for (; end - at >= 2 && *at >= 0xC2 && *at < 0xE0 && follows(1); at += 2) {
      *out++ = static_cast<char16_t>((at[0] & 0x1F) << 6 | (at[1] & 0x3F));
    }
    if (at == end || *at < 0x80) continue;

    const int length = *at >= 0xF0 ? 4 : 3;
    if (*at < 0xE0 || *at > 0xF4 || end - at < length) return std::nullopt;
    char32_t c = *at & (0x7F >> length);
    for (int i = 1; i < length; ++i) {
      if (!follows(i)) return std::nullopt;
      c = c << 6 | (at[i] & 0x3F);
    }
    if (c < 0x800 || (length == 4 && (c < 0x10000 || c > 0x10FFFF))) return std::nullopt;
    at += length;
    if (c < 0x10000) {
      *out++ = static_cast<char16_t>(c);
    } else {
      *out++ = static_cast<char16_t>(0xD7C0 + (c >> 10));
      *out++ = static_cast<char16_t>(0xDC00 + (c & 0x3FF));
    }
  }
  result.resize(out - result.data());
  return result;
}

// Throws std::bad_cast for text that is not UTF-8.
inline std::u16string FromUtf8(std::string_view text) {
  auto result = TryFromUtf8(text);
  if (!result) throw BadCast();
  return *std::move(result);
}

}  // namespace qon
