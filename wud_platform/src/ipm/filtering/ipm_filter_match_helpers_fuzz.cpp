// Reads anything as the value of a filter. What is read as ranges must be ranges.
//
// Watches: ipm_filter_match_helpers.cpp
#include <cstdlib>
#include <cstring>

#include "ipm_filter_match_helpers.h"
#include "qon/exception.h"

namespace {

using namespace bl::ipm;

void CheckRanges(const std::vector<ValueRange>& ranges) {
  for (const auto& [low, high] : ranges) {
    if (low > high || !IsInDateRanges(low, ranges) || !IsInDateRanges(high, ranges)) std::abort();
  }
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  // Mostly plain text, as the parsers expect it; the first byte chooses the other half.
  if (size == 0) return 0;
  std::u16string text;
  if (data[0] & 1) {
    text.assign(data + 1, data + size);
  } else {
    text.resize((size - 1) / 2);
    std::memcpy(text.data(), data + 1, text.size() * 2);
  }
  for (const bool isHexadecimal : {false, true}) {
    for (const bool isZeroValue : {false, true}) {
      std::vector<ValueRange> ranges;
      if (ParseRanges(ranges, text, isHexadecimal, isZeroValue)) CheckRanges(ranges);
    }
  }
  std::vector<ValueRange> windows;
  if (ParseDateRanges(windows, text)) CheckRanges(windows);

  const std::size_t half = text.size() / 2;
  MatchWildcard(std::u16string_view(text).substr(half), std::u16string_view(text).substr(0, half));
  if (!MatchWildcard(text, u"*")) std::abort();
  std::size_t length = 0;
  for (const std::u16string& item : SplitFilterList(text)) length += item.size() + 1;
  if (length != text.size() + 1) std::abort();
  try {
    ParseFilterPrefix(u"Name", text);
    if (text.empty()) std::abort();
  } catch (const qon::CheckFailedException&) {
  }
  return 0;
}
