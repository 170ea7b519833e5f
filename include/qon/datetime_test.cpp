/*
 * Checks the conversions, texts and zone arithmetic of file times, with the clock, the Windows
 * version and the zone rules supplied by fakes. Most expected times are built by Time and so rest
 * on SystemTimeToFileTime, which is itself checked against the known number for 1970. The zone
 * tests take the rules by year first, then rules written by hand, then the present rules of an
 * older Windows, and last a failure.
 */
#include "qon/datetime.h"

#include "platform/testing/clock.h"
#include "platform/testing/machine.h"
#include "platform/testing/tracer.h"
#include "platform/windows/last_error.h"
#include "qon/exception.h"

namespace qon {
namespace {

// Throws for a date or hour that doesn't exist, which the test of refused times relies on.
FileTime Time(std::uint16_t year, std::uint16_t month, std::uint16_t day, std::uint16_t hour = 0,
              std::uint16_t minute = 0, std::uint16_t second = 0) {
  SystemTime time;
  time.year = year, time.month = month, time.day = day;
  time.hour = hour, time.minute = minute, time.second = second;
  return datetime::detail::SystemTimeToFileTime(time);
}

std::u16string LocalText(FileTime utc, bool* daylight = nullptr) {
  // The local fields go back into a file time just to use the UTC formatter; the zone is applied
  // once.
  return FormatFileTimeUtc(
      datetime::detail::SystemTimeToFileTime(datetime::ToLocalSystemTime(utc, daylight)));
}

TEST(DateTime, ConvertsBetweenItsForms) {
  EXPECT_EQ(FileTimeToDatetime(0), DateTime{0});
  EXPECT_EQ(datetime::RebaseTime({0}), 0u);
  // (1 + 504911232000000000) * 10.
  EXPECT_EQ(FileTimeToDatetime(1), DateTime{5049112320000000010});
  EXPECT_EQ(datetime::RebaseTime(FileTimeToDatetime(123456789)), 123456789u);
  EXPECT_EQ(Time(1970, 1, 1), 116444736000000000u);
  // One day of 86400 seconds, and one more.
  EXPECT_EQ(FileTimeToUnixSeconds(Time(1970, 1, 2, 0, 0, 1)), 86401u);
  // The 500000 microseconds are 5000000 units of 100 nanoseconds.
  EXPECT_EQ(Time(2015, 3, 1) + MakeTimeSpan(6, 9, 5, 2, 500000),
            Time(2015, 3, 7, 9, 5, 2) + 5000000);

  fake::StoppedClock clock(Time(2015, 3, 7, 9, 5, 2));
  EXPECT_EQ(FormatFileTimeUtc(GetCurrentUtcTime()), u"2015-03-07 09:05:02");
  EXPECT_EQ(FormatDatetimeUtc(FileTimeToDatetime(GetCurrentUtcTime())), u"2015-03-07 09:05:02");
}

TEST(DateTime, IsTracedWithItsMilliseconds) {
  const auto tracer = MakeObject<fake::Tracer>();
  // 70000 units are 7 milliseconds, which are padded to 007.
  QON_TRACE(tracer, 700) << datetime_t{Time(2015, 3, 7, 9, 5, 2) + 70000} << " "
                         << datetime_t{~0ull};
  EXPECT_EQ(tracer->Lines().at(0).text, "2015-03-07T09:05:02.007Z invalid(18446744073709551615)");
}

TEST(DateTime, KnowsMonthsAndLeapYears) {
  // Months count from 0, so 1 is February and 12 is no month.
  EXPECT_EQ(DaysInMonth(1, 2000), 29u);
  EXPECT_EQ(DaysInMonth(1, 1900), 28u);
  EXPECT_EQ(DaysInMonth(1, 2016), 29u);
  EXPECT_EQ(DaysInMonth(11, 2015), 31u);
  EXPECT_EQ(DaysInMonth(12, 2015), 0u);
}

TEST(DateTime, RefusesTimesThatHaveNoCounterpart) {
  // Cleared first, so that the result below comes from the conversion that fails.
  windows::SetLastError(0);
  try {
    // The lowest file time that Windows refuses.
    datetime::detail::FileTimeToSystemTime(1ull << 63);
    FAIL();
  } catch (const datetime::TimeSystemError& error) {
    EXPECT_EQ(error.Message(), u"Cannot convert a file time to system time format");
    EXPECT_EQ(error.Result(), eInvalidArgument);
    EXPECT_EQ(error.Line(), 32u);
  }
  EXPECT_THROW(Time(2015, 2, 29), datetime::TimeSystemError);
  // File times begin with 1601.
  EXPECT_THROW(Time(1600, 1, 1), datetime::TimeSystemError);
  EXPECT_THROW(Time(2015, 1, 1, 24), datetime::TimeSystemError);
}

TEST(DateTime, FollowsTheZoneRulesOfTheTimesOwnYear) {
  struct Case {
    const char* zone;
    FileTime utc;
    const char16_t* local;
    bool daylight;
  };
  // The pairs for Berlin are one second apart in UTC, on both sides of a change. In March the
  // local clock jumps from 01:59:59 to 03:00:00, in October it falls from 02:59:59 back to
  // 02:00:00. Sydney, where daylight time starts later in the year than it ends, takes the other
  // branch of GetLocalBias.
  const Case cases[] = {
      {"Europe/Berlin", Time(2015, 3, 29, 0, 59, 59), u"2015-03-29 01:59:59", false},
      {"Europe/Berlin", Time(2015, 3, 29, 1), u"2015-03-29 03:00:00", true},
      {"Europe/Berlin", Time(2015, 10, 25, 0, 59, 59), u"2015-10-25 02:59:59", true},
      {"Europe/Berlin", Time(2015, 10, 25, 1), u"2015-10-25 02:00:00", false},
      {"Europe/Berlin", Time(2075, 7, 1), u"2075-07-01 02:00:00", true},
      {"America/New_York", Time(2006, 3, 20, 12), u"2006-03-20 07:00:00",
       false},  // from April then
      {"America/New_York", Time(2007, 3, 20, 12), u"2007-03-20 08:00:00", true},
      {"Australia/Sydney", Time(2015, 1, 10), u"2015-01-10 11:00:00", true},
      {"Australia/Sydney", Time(2015, 6, 10), u"2015-06-10 10:00:00", false},
      {"Europe/Moscow", Time(2013, 7, 1), u"2013-07-01 04:00:00", false},
      {"Europe/Moscow", Time(2014, 10, 25, 21), u"2014-10-26 01:00:00",
       true},  // the zone itself moved
      {"Europe/Moscow", Time(2014, 10, 26, 21), u"2014-10-27 00:00:00", false},
      {"Europe/Dublin", Time(2015, 7, 1), u"2015-07-01 01:00:00", true},
      {"Asia/Kolkata", Time(2015, 7, 1), u"2015-07-01 05:30:00", false},
  };
  fake::Machine machine;
  for (const Case& c : cases) {
    machine->timeZone = c.zone;
    // Starts as the opposite of what is expected, so a flag that nobody sets fails the test.
    bool daylight = !c.daylight;
    EXPECT_EQ(LocalText(c.utc, &daylight), c.local) << c.zone;
    EXPECT_EQ(daylight, c.daylight) << c.zone << " " << c.utc;
    EXPECT_EQ(FormatFileTimeLocal(c.utc), c.local) << c.zone;
  }
  EXPECT_EQ(FormatFileTimeLocal(~FileTime{0}), u"(invalid time)");
}

TEST(DateTime, ReadsRulesAsWindowsWritesThem) {
  fake::Machine machine;
  // The last Sunday of March, and the second Sunday of October; minutes don't count.
  TimeZoneInformation rules{.bias = -60, .daylightBias = -60};
  rules.daylightDate = {.month = 3, .dayOfWeek = 0, .day = 5, .hour = 2, .minute = 30};
  rules.standardDate = {.month = 10, .dayOfWeek = 0, .day = 2, .hour = 3};
  machine->timeZoneRules = rules;
  const auto biasAt = [](FileTime local) {
    // True asks for daylight saving time to be considered. The times are local, so the changes are
    // compared without a shift to UTC.
    bool daylight = true;
    return GetLocalBias(local, 2019, false, daylight);
  };
  // One unit before the change. 31 March 2019 is itself a Sunday, so the last Sunday is the last
  // day of the month. The rule's minute 30 would put the change at 02:30, but it comes at 02:00.
  EXPECT_EQ(biasAt(Time(2019, 3, 31, 2) - 1), -60);
  EXPECT_EQ(biasAt(Time(2019, 3, 31, 2)), -120);
  // 1 October 2019 is a Tuesday, so the Sundays are the 6th and the 13th.
  EXPECT_EQ(biasAt(Time(2019, 10, 13, 3) - 1), -120);
  EXPECT_EQ(biasAt(Time(2019, 10, 13, 3)), -60);
  // With false on entry July gets the zone's own -60, not -120.
  bool daylight = false;
  EXPECT_EQ(GetLocalBias(Time(2019, 7, 1), 2019, true, daylight), -60);
}

TEST(DateTime, UsesThePresentRulesWhereWindowsKnowsNoOthers) {
  fake::Machine machine;
  // Below 6, so the function for a year's rules is not looked up.
  machine->version.major = 5;
  machine->timeZone = "America/New_York";
  fake::StoppedClock clock(Time(2015, 3, 20));
  // By the rules of 2015 daylight time has begun by 20 March; by those of 2006 it would be 07:00.
  EXPECT_EQ(LocalText(Time(2006, 3, 20, 12)), u"2006-03-20 08:00:00");
  machine->timeZoneError = windows::ERROR_INVALID_PARAMETER;
  EXPECT_THROW(LocalText(Time(2006, 3, 20)), datetime::TimeSystemError);
}

TEST(DateTime, FailsWithTheYearFunction) {
  fake::Machine machine;
  machine->timeZoneError = windows::ERROR_INVALID_PARAMETER;
  // The year function's failure goes through Check, hence another exception than in the fallback
  // above.
  EXPECT_THROW(LocalText(Time(2015, 3, 20)), CheckFailedException);
}

}  // namespace
}  // namespace qon
