// File times, calendar fields and time zones. The rules of a zone come from the machine's time zone
// database unless a test sets others.
#pragma once

#include <cstdint>

namespace windows {

struct SystemTime {
  std::uint16_t year = 0;  // 1601 to 30827
  std::uint16_t month = 0;
  std::uint16_t dayOfWeek = 0;  // 0 is Sunday; nobody sets it to convert a time
  std::uint16_t day = 0;
  std::uint16_t hour = 0;
  std::uint16_t minute = 0;
  std::uint16_t second = 0;
  std::uint16_t milliseconds = 0;

  friend bool operator==(const SystemTime&, const SystemTime&) = default;
};

bool FileTimeToSystemTime(std::uint64_t fileTime, SystemTime& systemTime);
bool SystemTimeToFileTime(const SystemTime& systemTime, std::uint64_t& fileTime);

// UTC = local time + bias, in minutes. The dates are rules: `day` is the how-manieth `dayOfWeek` of
// the month, 5 the last. A zone without daylight saving time has no month in them.
struct TimeZoneInformation {
  std::int32_t bias = 0;
  SystemTime standardDate;
  std::int32_t standardBias = 0;
  SystemTime daylightDate;
  std::int32_t daylightBias = 0;
};

enum TimeZoneId : std::uint32_t {
  TIME_ZONE_ID_UNKNOWN = 0,  // no daylight saving time
  TIME_ZONE_ID_STANDARD = 1,
  TIME_ZONE_ID_DAYLIGHT = 2,
  TIME_ZONE_ID_INVALID = 0xFFFFFFFF,
};

// The rules that held in a year.
bool GetTimeZoneInformationForYear(std::uint16_t year, TimeZoneInformation& information);
// The present rules, and what holds now.
TimeZoneId GetTimeZoneInformation(TimeZoneInformation& information);

}  // namespace windows
