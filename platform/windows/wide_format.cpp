#include "platform/windows/wide_format.h"

#include "platform/tessel/trace.h"
#include "qon/text.h"
#include "qon/utf.h"

namespace windows {
namespace {

// The older framework's formatter does the work; it takes the two texts the other way round, but
// agrees about those that name their width.
std::string SwapTexts(std::string format) {
  for (std::size_t at = format.find('%'); at != format.npos; at = format.find('%', at + 1)) {
    at = format.find_first_not_of("-+ #0123456789.*", at + 1);
    if (at == format.npos) break;
    if (format[at] == 's' || format[at] == 'S') format[at] ^= 's' ^ 'S';
  }
  return format;
}

}  // namespace

std::u16string FormatWide(const char16_t* format, va_list arguments) {
  const std::string text = tessel::FormatTrace(SwapTexts(qon::ToUtf8(format)).c_str(), arguments);
  auto wide = qon::TryFromUtf8(text);
  return wide ? *std::move(wide) : qon::string_cast<std::u16string>(text);
}

}  // namespace windows
