#include "reporting/intake/readable_text.h"

#include <algorithm>

#include "qon/utf.h"

namespace bl::reporting {
namespace {

constexpr std::size_t kLongestCharacter = 4;

// How many bytes the first character has, or 0 when there is none that can be read.
std::size_t LengthOfCharacter(std::string_view utf8) {
  for (std::size_t length = 1; length <= std::min(utf8.size(), kLongestCharacter); ++length) {
    if (qon::TryFromUtf8(utf8.substr(0, length))) return length;
  }
  return 0;
}

}  // namespace

std::u16string ReadableText(std::string_view utf8) {
  if (auto text = qon::TryFromUtf8(utf8)) return *std::move(text);
  std::string readable;
  while (!utf8.empty()) {
    const std::size_t length = LengthOfCharacter(utf8);
    readable += utf8.substr(0, length);
    utf8.remove_prefix(std::max<std::size_t>(length, 1));
  }
  return qon::FromUtf8(readable);
}

}  // namespace bl::reporting
