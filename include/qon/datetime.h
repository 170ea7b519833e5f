// Times. Most components keep file times: 100-nanosecond units since 1601, UTC, in a plain 64-bit
// number or in a datetime_t. The framework's DateTime has another epoch and other units, so it is
// another type.
#pragma once

#include <cstdint>
#include <string>

#include "platform/windows/calendar.h"
#include "qon/trace.h"
#include "qon/variant.h"

namespace qon {

using FileTime = std::uint64_t;
using datetime_t = DateValue;
using windows::SystemTime;
using windows::TimeZoneInformation;

// 10-nanosecond units since 0001-01-01 00:00 UTC; 0 is no time.
struct DateTime {
  std::uint64_t value = 0;
  friend auto operator<=>(DateTime, DateTime) = default;
};

// Spans of time, in the units that the namespace tells.
namespace in_file_time {
inline constexpr FileTime kMillisecond = 10'000;
inline constexpr FileTime kSecond = 1'000 * kMillisecond;
inline constexpr FileTime kMinute = 60 * kSecond;
inline constexpr FileTime kHour = 60 * kMinute;
inline constexpr FileTime kDay = 24 * kHour;
}  // namespace in_file_time
namespace in_milliseconds {
inline constexpr std::uint32_t kSecond = 1'000;
inline constexpr std::uint32_t kMinute = 60 * kSecond;
inline constexpr std::uint32_t kHour = 60 * kMinute;
inline constexpr std::uint32_t kDay = 24 * kHour;
}  // namespace in_milliseconds
namespace in_seconds {
inline constexpr std::uint32_t kMinute = 60;
inline constexpr std::uint32_t kHour = 60 * kMinute;
inline constexpr std::uint32_t kDay = 24 * kHour;
}  // namespace in_seconds

FileTime GetCurrentUtcTime();
DateTime FileTimeToDatetime(FileTime time);

// In the units of file times.
constexpr std::int64_t MakeTimeSpan(std::int32_t days, std::int32_t hours, std::int32_t minutes,
                                    std::int32_t seconds, std::int32_t microseconds = 0) {
  return (((std::int64_t{days} * 24 + hours) * 60 + minutes) * 60 + seconds) * 10000000 +
         std::int64_t{microseconds} * 10;
}

// Since 1970, cut to 32 bits.
constexpr std::uint32_t FileTimeToUnixSeconds(FileTime time) {
  return static_cast<std::uint32_t>(static_cast<std::int64_t>(time - 116444736000000000) /
                                    10000000);
}

// "2015-03-07 09:05:02", in UTC.
std::u16string FormatFileTimeUtc(FileTime time);
std::u16string FormatDatetimeUtc(DateTime time);
// The same in local time; "(invalid time)" for a time of all ones.
std::u16string FormatFileTimeLocal(FileTime time);

// "2015-03-07T09:05:02.000Z"; all ones are no valid time.
TraceStream& operator<<(TraceStream& stream, datetime_t time);

bool IsLeapYear(std::uint32_t year);
// For months from 0; 0 for a month that isn't one.
std::uint32_t DaysInMonth(std::uint32_t month, std::uint32_t year);

enum class TimeZoneState : std::uint32_t { kNoDaylight = 0, kStandard = 1, kDaylight = 2 };

// The rules of the year; on versions of Windows that don't know them, the present ones.
TimeZoneState GetYearTimeZoneInformation(std::uint32_t year, TimeZoneInformation& information);

// UTC less local time, in minutes, at a time of the year. Without `daylight` it is that of the zone
// alone; on return `daylight` says whether daylight saving time was in effect.
std::int64_t GetLocalBias(FileTime time, std::uint32_t year, bool isUtc, bool& daylight);

namespace datetime {

FileTime RebaseTime(DateTime time);
SystemTime ToLocalSystemTime(FileTime utc, bool* daylight = nullptr);

namespace detail {
// They throw TimeSystemError for what has no counterpart.
FileTime SystemTimeToFileTime(const SystemTime& time);
SystemTime FileTimeToSystemTime(FileTime time);
}  // namespace detail

}  // namespace datetime

}  // namespace qon
