#include "ipm_filter_match_helpers.h"

#include <algorithm>
#include <chrono>
#include <limits>
#include <optional>

#include "common/wildcard.h"
#include "platform/windows/text_case.h"
#include "qon/exception.h"
#include "qon/number_text.h"

namespace bl::ipm {
namespace {

constexpr std::uint64_t kLargest = std::numeric_limits<std::uint64_t>::max();

// Goes over all hexadecimal digits, though a decimal number ends before "a". Nothing when there is
// no digit of the number.
std::optional<std::uint64_t> TakeNumber(std::u16string_view& text, std::uint32_t base) {
  std::optional<std::uint64_t> number;
  bool isInside = true;
  for (; !text.empty() && qon::HexDigitValue(text.front()) >= 0; text.remove_prefix(1)) {
    const std::uint32_t digit = qon::HexDigitValue(text.front());
    isInside = isInside && digit < base;
    if (!isInside) continue;
    const std::uint64_t before = number.value_or(0);
    number = before > (kLargest - digit) / base ? kLargest : before * base + digit;
  }
  return number;
}

// The range that is being read.
struct OpenRange {
  std::uint64_t low = 0;
  std::uint64_t high = 0;
  bool isUpperEnd = false;
  bool isSeen = false;

  void CloseInto(std::vector<ValueRange>& ranges) {
    if (low != 0 || high != 0 || isSeen) ranges.emplace_back(low, std::max(low, high));
    *this = {};
  }
};

std::size_t CountDigits(std::u16string_view text) {
  const auto end =
      std::find_if(text.begin(), text.end(), [](char16_t c) { return c < u'0' || c > u'9'; });
  return end - text.begin();
}

struct DateText {
  int fields[6];  // year to second
  std::size_t length;
};

// "2015-03-07T09:05:02Z" at the start of the text. Further digits of the second are passed over.
std::optional<DateText> TryReadDate(std::u16string_view text) {
  constexpr std::u16string_view kSeparators = u"--T::";
  constexpr std::size_t kLengths[] = {4, 2, 2, 2, 2, 2};
  DateText date{};
  std::size_t at = 0;
  for (std::size_t i = 0; i < std::size(kLengths); ++i) {
    if (i > 0 && !text.substr(at++).starts_with(kSeparators[i - 1])) return std::nullopt;
    if (CountDigits(text.substr(at, kLengths[i])) < kLengths[i]) return std::nullopt;
    for (std::size_t end = at + kLengths[i]; at < end; ++at) {
      date.fields[i] = date.fields[i] * 10 + (text[at] - u'0');
    }
  }
  at += CountDigits(text.substr(at));
  date.length = at + text.substr(at).starts_with(u'Z');
  return date;
}

// Fields that are out of their range carry over: month 13 is January of the next year. What comes
// before the first file time counts as that.
std::uint64_t ToFileTime(const DateText& date) {
  using namespace std::chrono;
  const auto& [year, month, day, hour, minute, second] = date.fields;
  const sys_days firstOfMonth = std::chrono::year{year} / January / 1 + months{month - 1};
  const sys_seconds time =
      firstOfMonth + days{day - 1} + hours{hour} + minutes{minute} + seconds{second};
  const seconds since1601 = time - sys_days(std::chrono::year{1601} / January / 1);
  return std::max<std::int64_t>(since1601.count(), 0) * 10000000;
}

std::vector<std::uint64_t> FindDates(std::u16string_view text) {
  std::vector<std::uint64_t> dates;
  for (std::size_t at = 0; at < text.size();) {
    const auto date = TryReadDate(text.substr(at));
    if (date) dates.push_back(ToFileTime(*date));
    at += date ? date->length : 1;
  }
  return dates;
}

}  // namespace

bool ParseFilterPrefix(std::u16string_view name, std::u16string& value) {
  constexpr const char* kSource = "filtering\\ipm_filter_match";
  const auto text = [](auto... parts) { return (std::u16string() + ... + std::u16string(parts)); };
  if (value.empty()) {
    throw qon::CheckFailedException(kSource, 190, text(u"Filter '", name, u"' is empty"));
  }
  const auto fail = [&, given = value](std::uint32_t line) {
    throw qon::CheckFailedException(
        kSource, line, text(u"Failed to parse filter '", name, u"' with value '", given, u"'"));
  };
  const bool isNegated = value.front() == u'!';
  if (isNegated) value.erase(0, 1);
  if (value.empty()) fail(199);
  if (value.front() == u'\\') {
    value.erase(0, 1);
    if (!value.starts_with(u'!') && !value.starts_with(u'\\')) fail(205);
  }
  return isNegated;
}

bool ParseRanges(std::vector<ValueRange>& ranges, std::u16string_view text, bool isHexadecimal,
                 bool isZeroValue) {
  OpenRange range;
  while (!text.empty()) {
    const char16_t c = text.front();
    if (qon::HexDigitValue(c) >= 0) {
      const auto number = TakeNumber(text, isHexadecimal ? 16 : 10);
      if (number) (range.isUpperEnd ? range.high : range.low) = *number;
      range.isSeen = isZeroValue;
      continue;
    }
    text.remove_prefix(1);
    if (c == u',' || c == u';') {
      range.CloseInto(ranges);
    } else if (c == u'-') {
      range.high = kLargest;
      range.isUpperEnd = true;
      range.isSeen = isZeroValue;
    } else if (c != u' ' && c != u'\t') {
      return false;
    }
  }
  range.CloseInto(ranges);
  return true;
}

bool IsInRanges(std::uint64_t value, std::u16string_view text, bool isHexadecimal,
                bool isZeroValue) {
  std::vector<ValueRange> ranges;
  if (!ParseRanges(ranges, text, isHexadecimal, isZeroValue)) {
    throw qon::RuntimeError("wud_platform\\src\\ipm\\filtering\\ipm_filter_match_helpers", 269,
                            u"Failed to parse ranges: '" + std::u16string(text) + u"'");
  }
  return IsInDateRanges(value, ranges);
}

bool ParseDateRanges(std::vector<ValueRange>& ranges, std::u16string_view text) {
  const bool isEndOpen = text.ends_with(u'-');
  const bool isStartOpen = text.starts_with(u'-');
  constexpr std::u16string_view kSeparators = u";,";
  for (;;) {
    const std::size_t end = text.find_first_of(kSeparators);
    const std::vector<std::uint64_t> dates = FindDates(text.substr(0, end));
    if (dates.empty()) return false;
    if (isEndOpen) {
      ranges.emplace_back(dates[0], kEndOfTime);
    } else if (isStartOpen) {
      ranges.emplace_back(0, dates[0]);
    } else if (dates.size() == 2) {
      ranges.emplace_back(std::minmax(dates[0], dates[1]));
    } else {
      return false;
    }
    if (end == text.npos) return true;
    // Several separators count as one.
    text.remove_prefix(std::min(text.find_first_not_of(kSeparators, end), text.size()));
  }
}

bool IsInDateRanges(std::uint64_t time, const std::vector<ValueRange>& ranges) {
  return std::any_of(ranges.begin(), ranges.end(), [time](const ValueRange& range) {
    return range.first <= time && time <= range.second;
  });
}

bool MatchWildcard(std::u16string_view text, std::u16string_view mask) {
  return MatchMask(text, mask, [](char16_t a, char16_t b) {
    return a == b || windows::ToUpper(a) == windows::ToUpper(b);
  });
}

std::vector<std::u16string> SplitFilterList(std::u16string_view text) {
  std::vector<std::u16string> items;
  for (;;) {
    const std::size_t end = text.find(u';');
    items.emplace_back(text.substr(0, end));
    if (end == text.npos) return items;
    text.remove_prefix(end + 1);
  }
}

bool StartsWithNoCase(std::u16string_view text, std::u16string_view start) {
  return windows::EqualNoCase(text.substr(0, start.size()), start);
}

}  // namespace bl::ipm
