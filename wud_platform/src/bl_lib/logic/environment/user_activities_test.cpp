#include "user_activities.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/testing/clock.h"
#include "platform/windows/clock.h"
#include "qon/datetime.h"
#include "wud_platform/src/bl_lib/testing/test_environment.h"

namespace bl {
namespace {

constexpr qon::FileTime kStart = fake::StoppedClock::kDefaultTime;
using qon::in_file_time::kSecond;

TEST(UserActivities, TellsOfTimesThatMoveOn) {
  fake::StoppedClock clock;
  TestEnvironment host;
  const auto activities = MakeLogic<UserActivities>(host.Environment());
  std::vector<qon::FileTime> told;
  activities->SubscribeActivity([&](qon::FileTime time) { told.push_back(time - kStart); });
  const auto report = [&](std::uint32_t secondsAgo) {
    const auto now = static_cast<std::uint32_t>(windows::GetTickCount64());
    EXPECT_EQ(activities->ReportUserActivity(0, 0, now - secondsAgo * 1000), qon::sOk);
  };

  qon::FileTime last = 0;
  activities->GetLastActivityTime(last);
  EXPECT_EQ(last, kStart);
  EXPECT_TRUE(activities->IsActivityUnreported());

  report(1);  // before the product's start
  EXPECT_FALSE(activities->IsActivityUnreported());
  clock.Advance(10'000);
  report(4);
  report(5);
  report(4);
  report(0);
  EXPECT_THAT(told, ::testing::ElementsAre(6 * kSecond, 10 * kSecond));
  activities->GetLastActivityTime(last);
  EXPECT_EQ(last, kStart + 10 * kSecond);

  clock.SetTime(kStart - 3600 * kSecond);
  report(0);
  activities->GetLastActivityTime(last);
  EXPECT_EQ(last, kStart - 3600 * kSecond);
}

TEST(UserActivities, TellsOfAReportThatAnotherOneBringsAbout) {
  fake::StoppedClock clock;
  TestEnvironment host;
  const auto activities = MakeLogic<UserActivities>(host.Environment());
  const auto now = static_cast<std::uint32_t>(windows::GetTickCount64()) + 5000;
  clock.Advance(5000);
  std::vector<qon::FileTime> told;
  activities->SubscribeActivity([&](qon::FileTime time) {
    if (told.empty()) activities->ReportUserActivity(0, 0, now);
    told.push_back(time - kStart);
  });
  activities->ReportUserActivity(0, 0, now - 1000);
  EXPECT_THAT(told, ::testing::ElementsAre(4 * kSecond, 5 * kSecond));
}

}  // namespace
}  // namespace bl
