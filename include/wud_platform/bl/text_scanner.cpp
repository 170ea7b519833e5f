#include "wud_platform/bl/text_scanner.h"

#include <algorithm>
#include <limits>
#include <stdexcept>

namespace bl {
namespace {

constexpr std::u16string_view kBlanks = u" \t";

void SkipTo(std::u16string_view& text, std::size_t position) {
  text.remove_prefix(std::min(position, text.size()));
}

struct Number {
  std::uint64_t magnitude = 0;
  bool negative = false;
  bool hasDigits = false;
  bool overflow = false;
};

Number TakeNumber(std::u16string_view& text) {
  Number number;
  if (!text.empty() && (text.front() == u'+' || text.front() == u'-')) {
    number.negative = text.front() == u'-';
    text.remove_prefix(1);
  }
  while (!text.empty() && text.front() >= u'0' && text.front() <= u'9') {
    number.hasDigits = true;
    number.overflow |=
        __builtin_mul_overflow(number.magnitude, 10u, &number.magnitude) ||
        __builtin_add_overflow(number.magnitude, text.front() - u'0', &number.magnitude);
    text.remove_prefix(1);
  }
  return number;
}

// The C library skips line ends as well.
Number ParseNumber(std::u16string_view text) {
  SkipTo(text, text.find_first_not_of(u" \t\n\v\f\r"));
  return TakeNumber(text);
}

}  // namespace

void SkipBlanks(std::u16string_view& text) { SkipTo(text, text.find_first_not_of(kBlanks)); }
void SkipToNumber(std::u16string_view& text) { SkipTo(text, text.find_first_of(u"+-0123456789")); }

std::int32_t TakeInteger(std::u16string_view& text) {
  SkipBlanks(text);
  const Number number = TakeNumber(text);
  const auto value = static_cast<std::uint32_t>(number.magnitude);
  return static_cast<std::int32_t>(number.negative ? 0 - value : value);
}

std::optional<std::u16string_view> TakeLine(std::u16string_view& text) {
  if (text.empty()) return std::nullopt;
  const std::u16string_view line = text.substr(0, text.find(u'\r'));
  SkipTo(text, line.size() + 1);
  if (text.starts_with(u'\n')) text.remove_prefix(1);
  SkipBlanks(text);
  return line;
}

std::uint32_t ParseUnsigned(std::u16string_view text) {
  constexpr std::uint32_t kLargest = std::numeric_limits<std::uint32_t>::max();
  const Number number = ParseNumber(text);
  if (number.overflow || number.magnitude > kLargest) return kLargest;
  const auto value = static_cast<std::uint32_t>(number.magnitude);
  return number.negative ? 0 - value : value;
}

std::uint64_t ParseUnsigned64(std::u16string_view text) {
  const Number number = ParseNumber(text);
  if (!number.hasDigits) throw std::invalid_argument("invalid stoull argument");
  if (number.overflow) throw std::out_of_range("stoull argument out of range");
  return number.negative ? 0 - number.magnitude : number.magnitude;
}

}  // namespace bl
