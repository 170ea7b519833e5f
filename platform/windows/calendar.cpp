#include "platform/windows/calendar.h"

#include <chrono>
#include <cstdlib>
#include <fstream>
#include <map>
#include <mutex>
#include <vector>

#include "platform/windows/clock.h"
#include "platform/windows/last_error.h"
#include "platform/windows/machine_state.h"
#include "qon/datetime.h"

namespace windows {
namespace {

using namespace std::chrono;

using qon::in_file_time::kSecond;
constexpr sys_days kFileTimeStart = year(1601) / January / 1;

// A moment from which a zone is `offset` seconds ahead of UTC.
struct Transition {
  std::int64_t at;  // seconds since 1970
  std::int64_t offset;
};

struct Zone {
  std::vector<Transition> transitions = {{INT64_MIN, 0}};
  bool goesOn = false;  // the last year's rules hold for later years, too

  std::int64_t OffsetAt(std::int64_t time) const { return Before(time + 1)->offset; }
  std::vector<Transition>::const_iterator Before(std::int64_t time) const {
    const auto next =
        std::lower_bound(transitions.begin() + 1, transitions.end(), time,
                         [](const Transition& t, std::int64_t x) { return t.at < x; });
    return next - 1;
  }
};

// The compiled form of the time zone database (RFC 8536): a 32-bit block that nobody needs, then
// one with 64-bit times, then a rule for the time after the last of them.
class ZoneReader {
 public:
  explicit ZoneReader(std::string bytes) : m_bytes(std::move(bytes)) {}

  Zone Read() {
    Zone zone;
    const Counts old = ReadCounts();
    m_at +=
        old.times * 5 + old.types * 6 + old.characters + old.leaps * 8 + old.standards + old.utcs;
    const Counts counts = ReadCounts();
    const std::size_t times = m_at, indexes = times + counts.times * 8;
    const std::size_t types = indexes + counts.times;
    const std::size_t end = types + counts.types * 6 + counts.characters + counts.leaps * 12 +
                            counts.standards + counts.utcs;
    if (!counts.valid || counts.types == 0 || end > m_bytes.size()) return zone;
    const auto offsetOf = [&](std::size_t type) {
      return type < counts.types ? static_cast<std::int32_t>(Number(types + type * 6, 4)) : 0;
    };
    zone.transitions[0].offset = offsetOf(0);
    for (std::size_t i = 0; i < counts.times; ++i) {
      const auto at = static_cast<std::int64_t>(Number(times + i * 8, 8));
      zone.transitions.push_back({at, offsetOf(Number(indexes + i, 1))});
    }
    zone.goesOn = m_bytes.find(',', end) != std::string::npos;
    return zone;
  }

 private:
  struct Counts {
    bool valid;
    std::size_t utcs, standards, leaps, times, types, characters;
  };

  Counts ReadCounts() {
    const std::size_t at = m_at;
    m_at += 44;
    if (m_at > m_bytes.size() || m_bytes.compare(at, 4, "TZif") != 0) return {};
    const auto count = [&](std::size_t i) { return Number(at + 20 + i * 4, 4); };
    return {true, count(0), count(1), count(2), count(3), count(4), count(5)};
  }
  std::uint64_t Number(std::size_t at, std::size_t size) const {
    std::uint64_t number = 0;
    for (std::size_t i = 0; i < size; ++i) {
      number = number << 8 | static_cast<std::uint8_t>(m_bytes[at + i]);
    }
    return number;
  }

  std::string m_bytes;
  std::size_t m_at = 0;
};

// An empty name stands for the machine's own zone.
const Zone& FindZone(const std::string& name) {
  static auto* lock = new std::mutex;
  static auto* zones = new std::map<std::string, Zone>;
  std::scoped_lock locked(*lock);
  const auto [found, isNew] = zones->try_emplace(name);
  if (isNew) {
    std::ifstream file(name.empty() ? "/etc/localtime" : "/usr/share/zoneinfo/" + name);
    found->second = ZoneReader({std::istreambuf_iterator<char>(file), {}}).Read();
  }
  return found->second;
}

std::int64_t StartOfYear(int y) {
  return seconds(sys_days(year(y) / January / 1).time_since_epoch()).count();
}

int YearOf(std::int64_t time) {
  return int(year_month_day(floor<days>(sys_seconds(seconds(time)))).year());
}

// The rule that gives this moment of the wall clock in its year.
SystemTime RuleOf(std::int64_t wallTime) {
  const sys_seconds time{seconds(wallTime)};
  const sys_days date = floor<days>(time);
  const year_month_day fields = date;
  const hh_mm_ss clock(time - date);
  const unsigned day = unsigned(fields.day());
  const bool isLast = (year_month_day(date + weeks(1))).month() != fields.month();
  SystemTime rule;
  rule.month = static_cast<std::uint16_t>(unsigned(fields.month()));
  rule.dayOfWeek = static_cast<std::uint16_t>(weekday(date).c_encoding());
  rule.day = static_cast<std::uint16_t>(isLast ? 5 : (day + 6) / 7);
  rule.hour = static_cast<std::uint16_t>(clock.hours().count());
  rule.minute = static_cast<std::uint16_t>(clock.minutes().count());
  return rule;
}

// Windows knows two biases a year. The larger offset is its daylight saving time, also where a
// country moved to another zone for good. A side of the year without a change begins at new year.
TimeZoneInformation GetRules(const Zone& zone, int y) {
  const auto& all = zone.transitions;
  if (zone.goesOn && all.size() > 1) y = std::min(y, YearOf(all.back().at));
  const std::int64_t start = StartOfYear(y), end = StartOfYear(y + 1);
  const auto first = zone.Before(start - zone.OffsetAt(start));
  const auto last =
      std::find_if(first + 1, all.end(), [&](auto& t) { return t.at + t.offset >= end; });
  const auto [low, high] = std::minmax_element(
      first, last, [](const Transition& a, const Transition& b) { return a.offset < b.offset; });
  TimeZoneInformation rules;
  rules.bias = static_cast<std::int32_t>(-low->offset / 60);
  if (low->offset == high->offset) return rules;
  rules.daylightBias = static_cast<std::int32_t>((low->offset - high->offset) / 60);
  rules.standardDate = rules.daylightDate = RuleOf(start);
  for (auto t = last - 1; t != first; --t) {
    const std::int64_t before = (t - 1)->offset;
    if (t->offset == before) continue;
    (t->offset > before ? rules.daylightDate : rules.standardDate) = RuleOf(t->at + before);
  }
  return rules;
}

}  // namespace

bool FileTimeToSystemTime(std::uint64_t fileTime, SystemTime& systemTime) {
  if (fileTime >> 63) return Fail(ERROR_INVALID_PARAMETER);
  const std::uint64_t milliseconds = fileTime / (kSecond / 1000);
  const sys_days date = kFileTimeStart + days(milliseconds / 86400000);
  const year_month_day fields = date;
  const auto number = [](std::uint64_t value) { return static_cast<std::uint16_t>(value); };
  systemTime.year = number(int(fields.year()));
  systemTime.month = number(unsigned(fields.month()));
  systemTime.dayOfWeek = number(weekday(date).c_encoding());
  systemTime.day = number(unsigned(fields.day()));
  systemTime.hour = number(milliseconds / 3600000 % 24);
  systemTime.minute = number(milliseconds / 60000 % 60);
  systemTime.second = number(milliseconds / 1000 % 60);
  systemTime.milliseconds = number(milliseconds % 1000);
  return true;
}

bool SystemTimeToFileTime(const SystemTime& t, std::uint64_t& fileTime) {
  const year_month_day date = year(t.year) / month(t.month) / day(t.day);
  const bool isTime = t.hour < 24 && t.minute < 60 && t.second < 60 && t.milliseconds < 1000;
  const bool isYear = t.year >= 1601 && t.year <= 30827;
  if (!date.ok() || !isTime || !isYear) return Fail(ERROR_INVALID_PARAMETER);
  const std::uint64_t day = (sys_days(date) - kFileTimeStart).count();
  const std::uint64_t second = ((day * 24 + t.hour) * 60 + t.minute) * 60 + t.second;
  fileTime = second * kSecond + t.milliseconds * (kSecond / 1000);
  return true;
}

bool GetTimeZoneInformationForYear(std::uint16_t year, TimeZoneInformation& information) {
  LockedMachine machine;
  if (machine->timeZoneError) return Fail(machine->timeZoneError);
  information = machine->timeZoneRules ? *machine->timeZoneRules
                                       : GetRules(FindZone(machine->timeZone), year);
  return true;
}

TimeZoneId GetTimeZoneInformation(TimeZoneInformation& information) {
  SystemTime now;
  const std::uint64_t time = GetSystemTimeAsFileTime();
  if (!FileTimeToSystemTime(time, now) || !GetTimeZoneInformationForYear(now.year, information)) {
    return TIME_ZONE_ID_INVALID;
  }
  if (information.daylightDate.month == 0) return TIME_ZONE_ID_UNKNOWN;
  LockedMachine machine;
  if (machine->timeZoneRules) return machine->timeZoneNow;
  const auto second = static_cast<std::int64_t>(time / kSecond) +
                      seconds(kFileTimeStart.time_since_epoch()).count();
  const bool isStandard = FindZone(machine->timeZone).OffsetAt(second) == -60 * information.bias;
  return isStandard ? TIME_ZONE_ID_STANDARD : TIME_ZONE_ID_DAYLIGHT;
}

}  // namespace windows
