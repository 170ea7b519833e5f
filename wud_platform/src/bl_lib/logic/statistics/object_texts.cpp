/*
 * Takes apart the texts that describe detected objects: paths, script addresses, names with an
 * index, and hexadecimal digits. The functions keep no state, and the views they return point into
 * the caller's text, which must outlive them.
 */
#include "object_texts.h"

#include <algorithm>

#include "qon/filesystem.h"
#include "qon/number_text.h"

namespace bl {
namespace {

// Changes ASCII letters only, so that a character such as the Kelvin sign does not pass for a `k`.
char16_t ToLower(char16_t unit) { return unit >= u'A' && unit <= u'Z' ? unit | 0x20 : unit; }

// `prefix` is in lower case.
bool SkipNoCase(std::u16string_view& text, std::u16string_view prefix) {
  // `text` loses the prefix only on a match and is otherwise left alone.
  if (text.size() < prefix.size() ||
      !std::equal(prefix.begin(), prefix.end(), text.begin(),
                  [](char16_t a, char16_t b) { return a == ToLower(b); })) {
    return false;
  }
  text.remove_prefix(prefix.size());
  return true;
}

}  // namespace

std::u16string_view FileNameOf(std::u16string_view path) {
  // Without a slash npos + 1 wraps to 0, which gives the whole path.
  return path.substr(path.find_last_of(u"\\/") + 1);
}

bool IsLocalFilePath(std::u16string_view address) {
  // The || lets at most one of the two prefixes go, so "ms-its:mk:@MSITStore:C:\\a.chm" is not
  // local.
  SkipNoCase(address, u"ms-its:") || SkipNoCase(address, u"mk:@msitstore:");
  if (SkipNoCase(address, u"file:")) {
    // With nothing but slashes left the search gives npos, which std::min turns into the full
    // length.
    address.remove_prefix(std::min(address.find_first_not_of(u"\\/"), address.size()));
  }
  return address.size() >= 3 && ToLower(address[0]) >= u'a' && ToLower(address[0]) <= u'z' &&
         address[1] == u':' && qon::filesystem::IsSeparator(address[2]);
}

std::optional<IndexedName> SplitIndexedName(std::u16string_view text) {
  constexpr std::size_t kMostDigits = 8;
  while (text.ends_with(u'\0')) text.remove_suffix(1);
  const std::size_t open = text.rfind(u'[');
  if (!text.ends_with(u']') || open == text.npos) return std::nullopt;
  IndexedName result{text.substr(0, open)};
  std::size_t digits = 0;
  // Whatever else stands between the brackets does not count.
  for (const char16_t unit : text.substr(open)) {
    if (unit < u'0' || unit > u'9') continue;
    // Cannot overflow: the ninth digit makes at most 999999999 before the text is refused.
    result.index = 10 * result.index + (unit - u'0');
    if (++digits > kMostDigits) return std::nullopt;
  }
  if (digits == 0) return std::nullopt;
  return result;
}

bool IsHexText(std::u16string_view text) {
  return !text.empty() && text.size() % 2 == 0 &&
         std::all_of(text.begin(), text.end(),
                     [](char16_t unit) { return qon::HexDigitValue(unit) >= 0; });
}

qon::result_t ParseHexText(std::u16string_view text, std::array<std::uint8_t, 8>& bytes) {
  // Cut before the check, so what follows the sixteenth digit is neither read nor judged.
  text = text.substr(0, 2 * bytes.size());
  if (!text.empty() && !IsHexText(text)) return qon::eUnspecified;
  // Cleared only after the check: refused text leaves the old bytes, and an empty one gives zeros.
  bytes = {};
  for (std::size_t i = 0; i < text.size(); i += 2) {
    bytes[i / 2] = static_cast<std::uint8_t>(qon::HexDigitValue(text[i]) << 4 |
                                             qon::HexDigitValue(text[i + 1]));
  }
  return qon::sOk;
}

}  // namespace bl
