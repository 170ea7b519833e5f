/*
 * Converts between file times, the framework's DateTime, calendar fields and text, and works out
 * local time by the zone rules of a given year. For local time, ToLocalSystemTime gets the offset
 * from GetLocalBias, which fetches the rules and places both changes of the clock with
 * GetTransition. The formatters share FormatFields. Calendar conversions that Windows refuses
 * throw TimeSystemError, which reads the thread's last error, so no other system call may come
 * between the refusal and the throw.
 */
#include "qon/datetime.h"

#include "platform/windows/clock.h"
#include "platform/windows/library.h"
#include "qon/exception.h"
#include "qon/number_text.h"
#include "qon/system.h"

namespace qon {
namespace {

constexpr char kSource[] = "include\\qon\\system\\datetime\\windows/datetime";
// The 584388 days from 0001-01-01 to 1601-01-01, at 864000000000 units a day.
constexpr std::uint64_t kYearOneToFileTime = 504911232000000000;
constexpr std::int64_t kMinute = in_file_time::kMinute, kDay = in_file_time::kDay;

using YearFunction = bool(std::uint16_t, TimeZoneInformation&);

YearFunction* FindYearFunction() {
  static OncePerMachine<YearFunction*> function;
  return function.Get([]() -> YearFunction* {
    std::uint32_t major = 0;
    // Null makes GetYearTimeZoneInformation fall back to the present rules.
    if (!QON_SUCCEEDED(GetOsVersionMajor(major)) || major < 6) return nullptr;
    const windows::ModuleHandle kernel = windows::GetModuleHandle(u"kernel32.dll");
    return windows::GetProcAddress<YearFunction>(kernel, "GetTimeZoneInformationForYear");
  });
}

// The moment of the wall clock at which a rule applies in a year. Its minutes don't count.
FileTime GetTransition(const SystemTime& rule, std::uint32_t year) {
  using datetime::detail::FileTimeToSystemTime, datetime::detail::SystemTimeToFileTime;
  SystemTime time;
  time.year = static_cast<std::uint16_t>(year);
  time.month = rule.month;
  time.hour = rule.hour;
  // In a rule, day counts weeks: 1 to 4 is the first to fourth such weekday of the month, 5 the
  // last.
  const bool isLast = rule.day == 5;
  time.day = static_cast<std::uint16_t>(isLast ? DaysInMonth(rule.month - 1, year) : 1);
  const FileTime start = SystemTimeToFileTime(time);
  const int weekday = FileTimeToSystemTime(start).dayOfWeek;
  // Goes back from the last day of the month. October 2015 ends on a Saturday (6), so a rule for
  // Sunday (0) goes back 6 days, to the 25th.
  if (isLast) return start - (weekday + 7 - rule.dayOfWeek) % 7 * kDay;
  // Goes forward from the 1st. October 2019 begins on a Tuesday (2), so the second Sunday is 7 + 5
  // days later, on the 13th.
  return start + ((rule.day - 1) * 7 + (rule.dayOfWeek + 7 - weekday) % 7) * kDay;
}

void AppendPadded(std::u16string& text, std::uint32_t number, std::uint32_t width) {
  AppendNumber(text, number, {.width = width, .fill = u'0'});
}

std::u16string FormatFields(const SystemTime& fields) {
  std::u16string text;
  AppendPadded(text, fields.year, 4);
  AppendPadded(text += u'-', fields.month, 2);
  AppendPadded(text += u'-', fields.day, 2);
  AppendPadded(text += u' ', fields.hour, 2);
  AppendPadded(text += u':', fields.minute, 2);
  AppendPadded(text += u':', fields.second, 2);
  return text;
}

}  // namespace

FileTime GetCurrentUtcTime() { return windows::GetSystemTimeAsFileTime(); }

DateTime FileTimeToDatetime(FileTime time) {
  // Zero means no time on both sides, so it must not become the DateTime of 1601.
  return {time == 0 ? 0 : (time + kYearOneToFileTime) * 10};
}

std::u16string FormatFileTimeUtc(FileTime time) {
  return FormatFields(datetime::detail::FileTimeToSystemTime(time));
}

std::u16string FormatFileTimeLocal(FileTime time) {
  return time == ~FileTime{0} ? u"(invalid time)" : FormatFields(datetime::ToLocalSystemTime(time));
}

std::u16string FormatDatetimeUtc(DateTime time) {
  return FormatFileTimeUtc(datetime::RebaseTime(time));
}

TraceStream& operator<<(TraceStream& stream, datetime_t time) {
  SystemTime fields;
  // Tested before formatting, because FormatFileTimeUtc would throw out of the trace line.
  if (time.value == ~0ull || !windows::FileTimeToSystemTime(time.value, fields)) {
    return stream << "invalid(" << time.value << ")";
  }
  std::u16string text = FormatFileTimeUtc(time.value);
  text[10] = u'T';
  AppendPadded(text += u'.', fields.milliseconds, 3);
  return stream << (text += u'Z');
}

bool IsLeapYear(std::uint32_t year) {
  return (year % 4 == 0 && year % 100 != 0) || year % 400 == 0;
}

std::uint32_t DaysInMonth(std::uint32_t month, std::uint32_t year) {
  constexpr std::uint32_t kDays[] = {31, 28, 31, 30, 31, 30, 31, 31, 30, 31, 30, 31};
  // A rule's month 0, less 1, wraps round to a huge number and ends here too.
  if (month >= std::size(kDays)) return 0;
  return kDays[month] + (month == 1 && IsLeapYear(year));
}

TimeZoneState GetYearTimeZoneInformation(std::uint32_t year, TimeZoneInformation& information) {
  YearFunction* const getForYear = FindYearFunction();
  if (!getForYear) return TimeZoneState{windows::GetTimeZoneInformation(information)};
  Check(getForYear(static_cast<std::uint16_t>(year), information), kSource, 109);
  // Here kDaylight says that the year has daylight saving time at all, not that it is in effect.
  // Without it, Windows leaves the month 0.
  return information.daylightDate.month ? TimeZoneState::kDaylight : TimeZoneState::kNoDaylight;
}

std::int64_t GetLocalBias(FileTime time, std::uint32_t year, bool isUtc, bool& daylight) {
  TimeZoneInformation zone;
  const TimeZoneState state = GetYearTimeZoneInformation(year, zone);
  if (state == TimeZoneState::kNoDaylight) {
    daylight = false;
    return zone.bias;
  }
  // The fallback reports failure as a state of all ones, which lies above the known ones.
  if (state > TimeZoneState::kDaylight) {
    throw datetime::TimeSystemError(kSource, 182, u"Cannot get timezone information");
  }
  if (!daylight) return zone.bias;
  FileTime standardStart = GetTransition(zone.standardDate, year);
  FileTime daylightStart = GetTransition(zone.daylightDate, year);
  if (isUtc) {
    // Rules are in wall clock time, and each change is told by the clock that it ends. Standard
    // time therefore starts by the daylight clock: in Berlin 03:00 less 120 minutes is 01:00 UTC.
    // Daylight time starts by the standard clock: 02:00 less 60 minutes is 01:00 UTC.
    standardStart += (zone.bias + zone.daylightBias) * kMinute;
    daylightStart += (zone.bias + zone.standardBias) * kMinute;
  }
  // South of the equator daylight saving time goes on over the new year.
  daylight = daylightStart <= standardStart ? daylightStart <= time && time < standardStart
                                            : time >= daylightStart || time < standardStart;
  return zone.bias + (daylight ? zone.daylightBias : zone.standardBias);
}

namespace datetime {

FileTime RebaseTime(DateTime time) {
  // A moment before 1601 wraps round to above 2^63, which FileTimeToSystemTime refuses.
  return time.value == 0 ? 0 : time.value / 10 - kYearOneToFileTime;
}

SystemTime ToLocalSystemTime(FileTime utc, bool* daylight) {
  // Must start as true: with false, GetLocalBias gives the bias of the zone alone.
  bool isDaylight = true;
  const std::int64_t bias =
      GetLocalBias(utc, detail::FileTimeToSystemTime(utc).year, true, isDaylight);
  if (daylight) *daylight = isDaylight;
  return detail::FileTimeToSystemTime(utc - bias * kMinute);
}

namespace detail {

FileTime SystemTimeToFileTime(const SystemTime& time) {
  FileTime result = 0;
  if (windows::SystemTimeToFileTime(time, result)) return result;
  throw TimeSystemError(kSource, 26, u"Cannot convert system time to file time");
}

SystemTime FileTimeToSystemTime(FileTime time) {
  SystemTime result;
  if (windows::FileTimeToSystemTime(time, result)) return result;
  throw TimeSystemError(kSource, 32, u"Cannot convert a file time to system time format");
}

}  // namespace detail
}  // namespace datetime

}  // namespace qon
