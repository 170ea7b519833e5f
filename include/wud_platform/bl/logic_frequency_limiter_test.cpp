#include "wud_platform/bl/logic_frequency_limiter.h"

#include "platform/testing/clock.h"
#include "platform/testing/host.h"
#include "qon/exception.h"

namespace bl {
namespace {

using testing::HasSubstr;

class LimiterTest : public testing::Test {
 protected:
  qon::objptr_t<ILogicFrequencyLimiter> MakeLimiter(std::u16string name = {}) {
    return LogicFrequencyLimiter::Create(
        host.Locator(),
        [this] {
          ++runs;
          if (duringRun) duringRun();
        },
        1000, name);
  }

  fake::StoppedClock clock;
  fake::Host host;
  int runs = 0;
  std::function<void()> duringRun;
};

TEST_F(LimiterTest, RunsAtOnceAndMakesUpForWhatComesTooEarly) {
  const auto limiter = MakeLimiter(u"threats");
  EXPECT_EQ(limiter->Notify(), qon::sOk);
  EXPECT_EQ(runs, 1);
  clock.Advance(10);
  limiter->Notify();
  EXPECT_THAT(host.tracer->Text(),
              HasSubstr("700 Limiter [threats] notified. Duration is 990 milliseconds"));
  limiter->Notify();
  EXPECT_THAT(host.tracer->Text(), HasSubstr("700 Timer is already started"));
  clock.Advance(989);
  EXPECT_EQ(runs, 1);
  clock.Advance(1);
  EXPECT_EQ(runs, 2);
  clock.Advance(5000);
  EXPECT_EQ(runs, 2);
  limiter->Notify();
  EXPECT_EQ(runs, 3);
}

TEST_F(LimiterTest, ForgetsNothingThatIsNotifiedDuringARun) {
  const auto limiter = MakeLimiter();
  limiter->Notify();
  limiter->Notify();
  duringRun = [&] {
    duringRun = nullptr;
    limiter->Notify();
  };
  clock.Advance(1000);
  EXPECT_EQ(runs, 2);
  clock.Advance(1000);
  EXPECT_EQ(runs, 3);
}

TEST_F(LimiterTest, WaitsNoLongerThanTheIntervalWhenTheClockIsSetBack) {
  const auto limiter = MakeLimiter();
  limiter->Notify();
  clock.SetTime(fake::StoppedClock::kDefaultTime - 864000000000);  // a day
  limiter->Notify();
  clock.Advance(1000);
  EXPECT_EQ(runs, 2);
}

TEST_F(LimiterTest, TriesAgainAfterTheTimerCouldNotBeStarted) {
  const auto limiter = MakeLimiter();
  std::u16string name;
  limiter->GetName(name);
  EXPECT_EQ(name, u"empty");
  limiter->Notify();
  const auto timer = qon::GetInterface<qon::ITimer>(host.Locator());
  host.Remove<qon::ITimer>();
  EXPECT_EQ(limiter->Notify(), qon::eNoInterface);
  host.Register(timer);
  EXPECT_EQ(limiter->Notify(), qon::sOk);
  limiter->Stop();
  clock.Advance(1000);
  EXPECT_EQ(runs, 1);
}

}  // namespace
}  // namespace bl
