#include "common/age_clock.h"

#include <gtest/gtest.h>

#include <optional>

#include "platform/testing/clock.h"

namespace bl {
namespace {

constexpr std::uint64_t kHour = 3'600'000;
constexpr qon::FileTime kDay = 864'000'000'000, kYear = 365 * kDay;
constexpr qon::FileTime kStart = fake::StoppedClock::kDefaultTime;

struct AgeClockTest : testing::Test {
  // How far it is from the start, in days.
  double Days(AgeClock& ages) const {
    return (static_cast<double>(ages.Now()) - static_cast<double>(kStart)) / kDay;
  }
  fake::StoppedClock clock;
  AgeClock ages;
};

TEST_F(AgeClockTest, FollowsAClockThatIsYearsAheadByADayForEachHour) {
  clock.Advance(2 * kHour);
  EXPECT_DOUBLE_EQ(Days(ages), 2.0 / 24);
  clock.SetTime(kStart + 10 * kYear);
  EXPECT_DOUBLE_EQ(Days(ages), 2.0 / 24 + 7);
  clock.Advance(3 * kHour);
  EXPECT_DOUBLE_EQ(Days(ages), 2.0 / 24 + 7 + 3);
  EXPECT_EQ(ages.DaysAgo(1), ages.Now() - kDay);
  for (const std::uint32_t days : {21'350'400u, ~0u}) EXPECT_EQ(ages.DaysAgo(days), 0u);

  AgeClock nextRun(ages.Reached());
  EXPECT_DOUBLE_EQ(Days(nextRun), 2.0 / 24 + 7 + 3 + 7);
  clock.SetTime(kStart + kDay);
  EXPECT_DOUBLE_EQ(Days(nextRun), 1);
}

// A clock that is wrong again and again takes the limits no further than one that is wrong once.
TEST_F(AgeClockTest, IsRightAgainWithTheClock) {
  for (int hour = 0; hour < 100; ++hour) {
    const qon::FileTime now = qon::GetCurrentUtcTime();
    clock.SetTime(now + (hour % 2 == 0 ? 10 : -10) * kYear);
    EXPECT_LE(ages.Now(), now + 8 * kDay);
    clock.SetTime(now);
    EXPECT_EQ(ages.Reached(), now);
    clock.Advance(kHour);
  }
}

TEST_F(AgeClockTest, KeepsUpWithMachinesThatAreSeldomOn) {
  struct Machine {
    const char* use;
    std::uint64_t run, pause;  // milliseconds
    bool sleeps;
    bool losesTime;
  };
  constexpr std::uint64_t kMinute = kHour / 60;
  for (const Machine& machine : {
           Machine{"half an hour a day, with an empty battery", kHour / 2, 24 * kHour, false, true},
           Machine{"an hour on Sundays", kHour, 167 * kHour, false, false},
           Machine{"ten minutes at a time", 10 * kMinute, 30 * kHour, true, false},
       }) {
    SCOPED_TRACE(machine.use);
    std::optional<AgeClock> run(qon::GetCurrentUtcTime());
    for (int i = 0; i < 300; ++i) {
      const qon::FileTime start = qon::GetCurrentUtcTime() + machine.pause * 10'000;
      // A battery that is empty has the clock begin in the past, until the network sets it.
      clock.SetTime(machine.losesTime ? kStart - 15 * kYear : start);
      if (!machine.sleeps) run.emplace(run->Reached());
      run->Reached();
      clock.Advance(2 * kMinute);
      run->Reached();
      clock.SetTime(start + 2 * kMinute * 10'000);
      clock.Advance(machine.run - 2 * kMinute);
      ASSERT_EQ(run->Now(), qon::GetCurrentUtcTime()) << i;
    }
  }
}

TEST_F(AgeClockTest, GoesByTheDateOfFreshDatabases) {
  const struct Fresh {
    explicit Fresh(qon::FileTime date) { AgeClock::SetFreshDate(date); }
    ~Fresh() { AgeClock::SetFreshDate(0); }
  } fresh(kStart);
  // Malware has set the clock a little further at each start, and goes on with that.
  AgeClock misled(kStart + kYear);
  for (int hour = 1; hour <= 5; ++hour) {
    clock.SetTime(kStart + kYear + hour * 6 * kDay);
    clock.Advance(kHour);
    EXPECT_DOUBLE_EQ(Days(misled), 7 + hour);
  }
  // Months off, and an update.
  clock.SetTime(kStart + 90 * kDay);
  EXPECT_LT(Days(ages), 14);
  AgeClock::SetFreshDate(kStart + 89 * kDay);
  EXPECT_DOUBLE_EQ(Days(ages), 90);
  EXPECT_DOUBLE_EQ(Days(misled), 90);
  AgeClock::SetFreshDate(kStart + 10 * kYear);
  clock.SetTime(kStart + 10 * kYear);
  EXPECT_DOUBLE_EQ(Days(ages), 97);
}

// Where the first run has begun so, it has nothing else to go by.
TEST_F(AgeClockTest, LeavesATimeBeforeTheProductWasMadeAtOnce) {
  clock.SetTime(kStart - 15 * kYear);
  AgeClock first;
  clock.SetTime(kStart);
  EXPECT_EQ(first.Now(), kStart);
}

}  // namespace
}  // namespace bl
