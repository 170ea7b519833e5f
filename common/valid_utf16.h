// Texts from outside may hold halves of surrogate pairs, which JSON and the receivers of statistics
// don't take.
#pragma once

#include <string_view>

#include "qon/utf.h"

namespace bl {

// Whether all surrogates are in pairs, so that the text has a form in UTF-8 that others take.
inline bool IsValidUtf16(std::u16string_view text) {
  const char16_t* at = text.data();
  const char16_t* const end = at + text.size();
  while (at != end) {
    const char32_t c = qon::DecodeUtf16(at, end);
    if (c >= 0xD800 && c <= 0xDFFF) return false;
  }
  return true;
}

}  // namespace bl
