#include "qon/number_text.h"

namespace qon {

void AppendNumber(std::u16string& target, std::uint64_t value, const NumberFormat& format) {
  constexpr const char* kDigits = "0123456789abcdefghijklmnopqrstuvwxyz";
  std::u16string digits;
  do {
    digits.insert(digits.begin(), kDigits[value % format.base]);
    value /= format.base;
  } while (value != 0);
  const std::u16string prefix = !format.showBase     ? u""
                                : format.base == 16 ? u"0x"
                                : format.base == 8  ? u"0"
                                                    : u"";
  const std::size_t length = prefix.size() + digits.size();
  const std::u16string padding(format.width > length ? format.width - length : 0, format.fill);
  switch (format.adjustment) {
    case Adjustment::kRight: target += padding + prefix + digits; break;
    case Adjustment::kInternal: target += prefix + padding + digits; break;
    case Adjustment::kLeft: target += prefix + digits + padding; break;
  }
}

std::u16string HexText16(std::uint32_t value) {
  std::u16string text = u"0x";
  AppendNumber(text, value, {.width = 8, .base = 16, .fill = u'0'});
  return text;
}

std::u16string GuidToString(std::span<const std::uint8_t, 16> id) {
  constexpr const char* kDigits = "0123456789ABCDEF";
  std::u16string text;
  text.reserve(36);
  for (std::size_t i = 0; i < id.size(); ++i) {
    if (i == 4 || i == 6 || i == 8 || i == 10) text += u'-';
    text += kDigits[id[i] >> 4];
    text += kDigits[id[i] & 15];
  }
  return text;
}

}  // namespace qon
