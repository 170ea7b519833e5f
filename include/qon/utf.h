// UTF-8 and UTF-16. A lone surrogate is carried as it stands (three bytes of its own value), so that
// any wide text survives the way there and back; broken UTF-8 is refused.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <typeinfo>

namespace qon {

// Appends the UTF-8 form of one code point.
template <class Output>
Output* EncodeUtf8(char32_t c, Output* out) {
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
  std::size_t length = 0;
  const char16_t* at = text.data();
  for (const char16_t* end = at + text.size(); at != end;) {
    const char32_t c = DecodeUtf16(at, end);
    length += c < 0x80 ? 1 : c < 0x800 ? 2 : c < 0x10000 ? 3 : 4;
  }
  return length;
}

// Writes as many bytes as Utf8Length counts.
inline char* ToUtf8(std::u16string_view text, char* out) {
  const char16_t* at = text.data();
  for (const char16_t* end = at + text.size(); at != end;) {
    while (at != end && *at < 0x80) *out++ = static_cast<char>(*at++);
    if (at != end) out = EncodeUtf8(DecodeUtf16(at, end), out);
  }
  return out;
}

inline std::string ToUtf8(std::u16string_view text) {
  std::string result(Utf8Length(text), '\0');
  ToUtf8(text, result.data());
  return result;
}

// Nothing for text that is not UTF-8.
inline std::optional<std::u16string> TryFromUtf8(std::string_view text) {
  std::u16string result(text.size(), u'\0');
  char16_t* out = result.data();
  const auto* at = reinterpret_cast<const unsigned char*>(text.data());
  for (const unsigned char* end = at + text.size(); at != end;) {
    const unsigned char lead = *at++;
    if (lead < 0x80) {
      *out++ = lead;
      continue;
    }
    const int following = lead >= 0xF0 ? 3 : lead >= 0xE0 ? 2 : 1;
    if (lead < 0xC2 || lead > 0xF4 || end - at < following) return std::nullopt;
    char32_t c = lead & (0x3F >> following);
    for (int i = 0; i < following; ++i) {
      if ((*at & 0xC0) != 0x80) return std::nullopt;
      c = c << 6 | (*at++ & 0x3F);
    }
    if ((following == 2 && c < 0x800) || (following == 3 && (c < 0x10000 || c > 0x10FFFF))) {
      return std::nullopt;
    }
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
  if (!result) throw std::bad_cast();
  return *std::move(result);
}

}  // namespace qon
