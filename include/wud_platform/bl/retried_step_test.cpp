#include "wud_platform/bl/retried_step.h"

#include <gtest/gtest.h>

#include <optional>
#include <vector>

#include "platform/testing/clock.h"
#include "platform/testing/host.h"

namespace bl {
namespace {

struct RetriedSteps : ::testing::Test {
  fake::StoppedClock clock;
  fake::Host host;
  qon::result_t answer = qon::eLocked;
  int tries = 0;
  std::optional<RetriedStep> step{std::in_place, host.Locator(),
                                  [this] { return ++tries, answer; }};
};

TEST_F(RetriedSteps, ComesAgainAtGrowingIntervalsUntilItSucceeds) {
  EXPECT_EQ(step->Take(), qon::eLocked);
  std::vector<int> triesAfter;
  for (const int seconds : {1, 2, 4, 8, 1000, 1000}) {
    clock.Advance(seconds * 1000);
    triesAfter.push_back(tries);
  }
  // 16 s to 512 s fit into the first thousand; every ten minutes after that.
  EXPECT_EQ(triesAfter, (std::vector{2, 3, 4, 5, 10, 12}));
  answer = qon::sFalse;
  clock.Advance(600'000);
  EXPECT_EQ(tries, 13);
  EXPECT_FALSE(step->IsAwaited());
  clock.Advance(6'000'000);
  EXPECT_EQ(tries, 13);

  answer = qon::eLocked;
  step->Take();
  clock.Advance(1000);
  EXPECT_EQ(tries, 15);  // a new wish begins with the first interval
}

TEST_F(RetriedSteps, EndsWhenItIsNotWantedAnyMore) {
  step->Take();
  step->Cancel();
  clock.Advance(10'000);
  EXPECT_EQ(tries, 1);
  step->TakeLater();
  EXPECT_EQ(tries, 1);
  clock.Advance(1'000);
  EXPECT_EQ(tries, 2);
  step.reset();
  clock.Advance(10'000);
  EXPECT_EQ(tries, 2);
}

TEST_F(RetriedSteps, MayThrowCancelItselfAndEndItsOwner) {
  step.emplace(host.Locator(), [this]() -> qon::result_t {
    if (++tries == 1) throw std::runtime_error("busy");
    if (tries == 2) step->Cancel();
    if (tries == 3) step.reset();
    return qon::eLocked;
  });
  EXPECT_EQ(step->Take(), qon::eUnknownException);
  clock.Advance(100'000);
  EXPECT_EQ(tries, 2);
  step->TakeLater();
  clock.Advance(100'000);
  EXPECT_EQ(tries, 3);
}

// Whoever gets a timer again brings it to those who were refused.
TEST_F(RetriedSteps, ComesAgainAfterATimeWithoutTimers) {
  const auto timer = qon::GetInterface<qon::ITimer>(host.Locator());
  host.Remove<qon::ITimer>();
  step->Take();
  clock.Advance(10'000);
  EXPECT_EQ(tries, 1);
  host.Register(timer);
  RetriedStep(host.Locator(), [] { return qon::eLocked; }).Take();
  clock.Advance(1);
  EXPECT_EQ(tries, 2);
}

}  // namespace
}  // namespace bl
