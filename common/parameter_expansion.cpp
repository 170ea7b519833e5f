#include "common/parameter_expansion.h"

#include "common/valid_utf16.h"

namespace bl {

std::u16string PercentEncode(std::u16string_view text) {
  constexpr std::string_view kPlain =
      "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-_.~";
  constexpr const char* kDigits = "0123456789ABCDEF";
  std::u16string encoded;
  for (const char byte : qon::ToUtf8(text)) {
    if (kPlain.find(byte) != kPlain.npos) {
      encoded += static_cast<char16_t>(byte);
    } else {
      const auto value = static_cast<unsigned char>(byte);
      encoded += u'%';
      encoded += kDigits[value >> 4];
      encoded += kDigits[value & 15];
    }
  }
  return encoded;
}

std::size_t ExpandParameters(std::u16string& text, char16_t opening, char16_t closing,
                             IParamValueProvider& parameters) {
  if (opening == closing) return 0;
  std::u16string result;
  std::size_t replaced = 0, position = 0;
  for (;;) {
    const std::size_t begin = text.find(opening, position);
    const std::size_t end = begin == text.npos ? text.npos : text.find(closing, begin);
    if (end == text.npos) break;
    result.append(text, position, begin - position);
    position = end + 1;
    std::u16string value;
    if (qon::QON_SUCCEEDED(parameters.GetValue(text.substr(begin + 1, end - begin - 1), value)) &&
        IsValidUtf16(value)) {
      result += PercentEncode(value);
      ++replaced;
    } else {
      result.append(text, begin, position - begin);
    }
  }
  text = result.append(text, position);
  return replaced;
}

}  // namespace bl
