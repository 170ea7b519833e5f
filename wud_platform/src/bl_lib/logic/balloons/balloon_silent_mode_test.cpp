/*
 * Takes the silent mode through starts, stops, power events and clock jumps, and checks how long
 * it lasts and what its end sets off. Time moves only when a test moves it, and the scheduler and
 * the balloon queue are fakes. One core serves a whole test while Start builds the storage, queue
 * and mode anew, so what the mode has stored is all it knows after a restart. The last test uses
 * the mode as one of the things that hold back news.
 */
#include "balloon_silent_mode.h"

#include <gmock/gmock.h>

#include "news_notifications.h"
#include "platform/tessel/messages.h"
#include "platform/testing/clock.h"
#include "platform/testing/machine.h"
#include "platform/testing/self_defence.h"
#include "wud_platform/src/bl_lib/logic/product_state/product_states_provider.h"
#include "wud_platform/src/bl_lib/logic/settings/persistent_storage.h"
#include "wud_platform/src/bl_lib/testing/fake_balloon_queue.h"
#include "wud_platform/src/bl_lib/testing/fake_scheduler.h"

namespace bl {
namespace {

using ::testing::HasSubstr;
using ::testing::IsEmpty;

// Advance counts in milliseconds, while SetTime takes units of 100 nanoseconds, hence the further
// factor of 10'000 where both meet.
constexpr std::uint64_t kMinute = 60'000;

class BalloonSilentModeTest : public ::testing::Test {
 protected:
  // The variable has to be there before Start, because the mode reads it in its constructor and
  // connects nothing unless it is 1.
  BalloonSilentModeTest() {
    core.Provide<IScheduler>(qon::MakeObject<FakeScheduler>(core));
    core.environment->Set(u"BalloonSilent", u"1");
  }

  // Doesn't raise OnStartup, so a test can also have a product that is created but never started.
  void Start() {
    balloons = qon::MakeObject<FakeBalloonQueue>(core.calls);
    mode = MakeLogic<BalloonSilentMode>(core.Environment(),
                                        MakeLogic<PersistentStorage>(core.Environment()), balloons);
    mode->ConnectModeOffHandler([this] { ++ends; });
  }
  // The signal comes first, as the mode must still be alive to store the time of the stop.
  void Stop() {
    core.Signals().OnStop();
    mode = nullptr;
  }
  void Send(tessel::PowerEvent code) {
    core.tessel.Send(tessel::kMachineEventsClass, tessel::kPowerEvent, tessel::cPowerEvent{code});
  }

  fake::Machine machine;
  fake::StoppedClock clock;
  TestCore core;
  qon::objptr_t<FakeBalloonQueue> balloons;
  qon::objptr_t<BalloonSilentMode> mode;
  int ends = 0;
};

TEST_F(BalloonSilentModeTest, CountsOnlyTheTimeInWhichTheProductRuns) {
  Start();
  EXPECT_TRUE(balloons->deciders({}, std::nullopt));
  Stop();  // an installation starts nothing
  // The start time is not valid yet, so the next OnStartup drops the stored stop and begins the
  // hour there. The week doesn't count.
  clock.Advance(7 * 24 * 60 * kMinute);
  Start();
  core.Signals().OnStartup(true);
  clock.Advance(10 * kMinute);
  Stop();
  clock.Advance(120 * kMinute);
  Start();
  core.Signals().OnStartup(true);
  clock.Advance(20 * kMinute);
  Send(tessel::PowerEvent::kSuspend);
  clock.Advance(300 * kMinute);
  Send(tessel::PowerEvent::kResume);
  // Counted so far are 10 + 20 + 29 = 59 minutes, as the start time was moved on by the 120 and
  // 300 minutes in between. Two more minutes pass the limit.
  clock.Advance(29 * kMinute);
  EXPECT_TRUE(mode->IsSilent());
  EXPECT_EQ(ends, 0);
  EXPECT_THAT(core.tessel.Messages(tessel::kBalloonClass), IsEmpty());
  clock.Advance(2 * kMinute);
  EXPECT_TRUE(mode->AreBalloonsAllowed());
  const auto messages = core.tessel.Messages(tessel::kBalloonClass);
  ASSERT_EQ(messages.size(), 1u);
  EXPECT_EQ(messages[0].messageId, tessel::kShowMissedBalloons);
  // Waking up checks the timeout again, but the mode is over by then, so the handler must not run
  // twice.
  Send(tessel::PowerEvent::kSuspend);
  Send(tessel::PowerEvent::kResume);
  EXPECT_EQ(ends, 1);
  Stop();
  Start();
  EXPECT_FALSE(mode->IsSilent());
  EXPECT_TRUE(balloons->deciders.IsEmpty());
}

TEST_F(BalloonSilentModeTest, AClockThatWasAheadMakesTheHourNoLonger) {
  constexpr std::uint64_t kNow = fake::StoppedClock::kDefaultTime;
  clock.SetTime(kNow + 365ull * 24 * 60 * kMinute * 10'000);
  Start();
  core.Signals().OnStartup(true);
  clock.SetTime(kNow);
  EXPECT_TRUE(mode->IsSilent());
  // The start now lies a year ahead, so the elapsed time is negative and ends the mode at this
  // check. Until then IsSilent goes by the stored state alone.
  core.Signals().OnScheduledEvent(0x9A003AAE);  // which the scheduler has brought forward
  EXPECT_FALSE(mode->IsSilent());
}

TEST_F(BalloonSilentModeTest, IsOnlyForProductsThatWantIt) {
  Start();
  EXPECT_TRUE(mode->IsSilent());
  core.environment->Remove(u"BalloonSilent");  // by an upgrade
  Start();
  EXPECT_FALSE(mode->IsSilent());
  EXPECT_TRUE(balloons->deciders.IsEmpty());
}

TEST_F(BalloonSilentModeTest, NewsWaitForEverythingThatIsSerious) {
  Start();
  const auto news = MakeLogic<NewsNotifications>(core.Environment(), mode);
  const auto states = MakeLogic<ProductStatesProvider>(core.Environment());
  // Both items block, and the trace names BasesOld because it comes first in the reporter's table,
  // whatever the order of adding.
  ProductStateWriterGuard(states.Get())->AddItem("BasesVeryOld", NotifyNone);
  ProductStateWriterGuard(states.Get())->AddItem("BasesOld", NotifyNone);
  auto& selfDefence = core.Get<fake::SelfDefence>();
  const auto reason = [&](result_t expected) {
    core.tracer->Clear();
    EXPECT_EQ(news->CheckNewsNotification(), expected);
    return core.tracer->Text();
  };
  selfDefence.isEnabled = false;
  EXPECT_THAT(reason(qon::sFalse), HasSubstr("due to self defense disabled"));
  selfDefence.isEnabled = true;
  EXPECT_THAT(reason(qon::sFalse), HasSubstr("because of state BasesOld"));
  ProductStateWriterGuard(states.Get())->RemoveAllItems();
  EXPECT_THAT(reason(qon::sFalse), HasSubstr("because of balloons silent mode"));
  core.Signals().OnStartup(true);
  // Exactly 3600 seconds are enough, as the limit itself counts as over.
  clock.Advance(60 * kMinute);
  EXPECT_THAT(reason(qon::sOk), HasSubstr("We should show news notification"));
  selfDefence.result = qon::eNotReady;
  EXPECT_LT(news->CheckNewsNotification(), 0);
}

}  // namespace
}  // namespace bl
