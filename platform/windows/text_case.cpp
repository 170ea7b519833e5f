/*
 * Converts case one UTF-16 unit at a time, so a text keeps its length. ASCII is done by
 * arithmetic, the rest by the C library with a fixed locale. Comparisons rest on the upper case.
 */
#include "platform/windows/text_case.h"

#include <clocale>
#include <cwctype>

namespace windows {
namespace {

using Convert = std::wint_t (*)(std::wint_t, locale_t);

char16_t ConvertCase(char16_t unit, Convert convert) {
  // Made once, at the first unit beyond ASCII, and kept for the life of the process.
  static const locale_t unicode = [] {
    const locale_t all = newlocale(LC_CTYPE_MASK, "C.UTF-8", nullptr);
    return all ? all : newlocale(LC_CTYPE_MASK, "C", nullptr);
  }();
  const auto converted = convert(unit, unicode);
  // A result that does not fit into one unit leaves the unit unchanged.
  return converted < 0x10000 ? static_cast<char16_t>(converted) : unit;
}

}  // namespace

char16_t ToUpper(char16_t unit) {
  if (unit < 0x80) return unit >= u'a' && unit <= u'z' ? unit - 0x20 : unit;
  return ConvertCase(unit, &towupper_l);
}

char16_t ToLower(char16_t unit) {
  if (unit < 0x80) return unit >= u'A' && unit <= u'Z' ? unit + 0x20 : unit;
  return ConvertCase(unit, &towlower_l);
}

std::u16string ToUpper(std::u16string_view text) {
  std::u16string result(text);
  for (char16_t& unit : result) unit = ToUpper(unit);
  return result;
}

std::u16string ToLowerCopy(std::u16string_view text) {
  std::u16string result(text);
  for (char16_t& unit : result) unit = ToLower(unit);
  return result;
}

bool EqualNoCase(std::u16string_view a, std::u16string_view b) {
  return std::equal(a.begin(), a.end(), b.begin(), b.end(),
                    [](char16_t x, char16_t y) { return x == y || ToUpper(x) == ToUpper(y); });
}

bool LessNoCase::operator()(std::u16string_view a, std::u16string_view b) const {
  // Upper case decides the order: "_" (0x5F) comes after "a", which counts as "A" (0x41).
  return std::lexicographical_compare(
      a.begin(), a.end(), b.begin(), b.end(),
      [](char16_t x, char16_t y) { return ToUpper(x) < ToUpper(y); });
}

}  // namespace windows
