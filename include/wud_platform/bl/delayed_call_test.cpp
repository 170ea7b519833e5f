/*
 * Drives DelayedCall with a fake host and a clock that moves only when a test advances it, and
 * counts how often the action runs.
 */
#include "wud_platform/bl/delayed_call.h"

#include <gtest/gtest.h>

#include <memory>

#include "platform/testing/clock.h"
#include "platform/testing/host.h"

namespace bl {
namespace {

TEST(DelayedCall, ComesOnceForRequestsThatComeMeanwhile) {
  fake::StoppedClock clock;
  const fake::Host host;
  int calls = 0;
  DelayedCall call(host.Locator(), [&calls] { ++calls; });
  EXPECT_TRUE(call.Start(1000));
  clock.Advance(900);
  // This would be due at 1900, but the awaited call is due at 1000, so that one stands.
  EXPECT_TRUE(call.Start(1000));  // does not put it off
  clock.Advance(100);
  EXPECT_EQ(calls, 1);
  clock.Advance(5000);
  EXPECT_EQ(calls, 1);

  call.Start(1000);
  call.Cancel();
  clock.Advance(1000);
  EXPECT_EQ(calls, 1);
  call.Start(5000);
  call.Start(500);  // brings it forward
  clock.Advance(500);
  EXPECT_EQ(calls, 2);
  // Passes the 5000 first asked for too: the earlier due time has replaced it, so no second call
  // comes.
  clock.Advance(5000);
  EXPECT_EQ(calls, 2);
}

TEST(DelayedCall, MayAskForTheNextAndEndItsOwner) {
  fake::StoppedClock clock;
  const fake::Host host;
  std::unique_ptr<DelayedCall> call;
  int calls = 0;
  call = std::make_unique<DelayedCall>(host.Locator(), [&] {
    if (++calls == 3) return call.reset();
    // Run clears the awaited mark before the action, so this sets a new call. They come at 10, 20
    // and 30.
    call->Start(10);
    if (calls == 2) throw std::runtime_error("traced, and the next call comes");
  });
  call->Start(10);
  clock.Advance(1000);
  EXPECT_EQ(calls, 3);
  EXPECT_EQ(call, nullptr);
}

TEST(DelayedCall, IsRefusedOnceStoppedAndWithoutATimer) {
  fake::StoppedClock clock;
  fake::Host host;
  DelayedCall stopped(host.Locator(), [] { FAIL(); });
  stopped.Start(10);
  stopped.Stop();
  EXPECT_FALSE(stopped.Start(10));
  clock.Advance(100);

  host.Remove<qon::ITimer>();
  DelayedCall lonely(host.Locator(), [] { FAIL(); });
  EXPECT_FALSE(lonely.Start(10));
}

}  // namespace
}  // namespace bl
