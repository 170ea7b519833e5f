#include "common/age_clock.h"

#include <gtest/gtest.h>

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

TEST_F(AgeClockTest, FollowsAClockThatIsAheadByADayForEachHour) {
  clock.Advance(2 * kHour);
  EXPECT_DOUBLE_EQ(Days(ages), 2.0 / 24);
  clock.SetTime(kStart + 10 * kYear);
  EXPECT_DOUBLE_EQ(Days(ages), 2.0 / 24);
  clock.Advance(3 * kHour);
  EXPECT_DOUBLE_EQ(Days(ages), 2.0 / 24 + 3);
  EXPECT_EQ(ages.DaysAgo(1), ages.Now() - kDay);
  for (const std::uint32_t days : {21'350'400u, ~0u}) EXPECT_EQ(ages.DaysAgo(days), 0u);

  AgeClock nextRun(ages.Reached());
  EXPECT_DOUBLE_EQ(Days(nextRun), 2.0 / 24 + 3);
  clock.SetTime(kStart + kDay);
  EXPECT_DOUBLE_EQ(Days(nextRun), 1);
}

// The battery of the clock is empty, and the network sets it a minute after each start.
TEST_F(AgeClockTest, AClockThatStartsInThePastCostsNothing) {
  clock.SetTime(kStart - 15 * kYear);
  EXPECT_DOUBLE_EQ(Days(ages), -15 * 365);
  AgeClock nextRun(ages.Reached());
  clock.Advance(60'000);
  nextRun.Now();
  clock.SetTime(kStart + 60'000 * 10'000);
  clock.Advance(120'000);
  EXPECT_EQ(nextRun.Now(), qon::GetCurrentUtcTime());
}

}  // namespace
}  // namespace bl
