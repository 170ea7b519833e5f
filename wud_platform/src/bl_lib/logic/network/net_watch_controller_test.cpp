/*
 * Checks with a fake task manager, whose trace shows what is taken and given back, that the
 * controller acquires its service once on the delayed start and releases it when it is destroyed.
 * A busy task manager may delay this but not prevent it.
 */
#include "net_watch_controller.h"

#include <gmock/gmock.h>

#include "platform/testing/clock.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl {
namespace {

using ::testing::HasSubstr;
using ::testing::Not;

TEST(NetWatchControllerTest, HoldsTheServiceOnceFromTheDelayedStartOn) {
  TestCore core;
  tessel::Object netWatch;
  core.tasks.AddService("NetWatch", &netWatch);
  // The temporary dies with this statement: a controller that has seen no delayed start must not
  // touch the service.
  MakeLogic<NetWatchController>(core.Environment());
  EXPECT_THAT(core.tracer->Text(), Not(HasSubstr("NetWatch\n")));
  {
    const auto controller = MakeLogic<NetWatchController>(core.Environment());
    core.Signals().OnStartupDelayed();
    EXPECT_THAT(core.tracer->Text(), HasSubstr("Acquire NetWatch"));
    const std::size_t length = core.tracer->Text().size();
    core.Signals().OnStartupDelayed();
    EXPECT_THAT(core.tracer->Text().substr(length), Not(HasSubstr("Acquire NetWatch")));
  }
  EXPECT_THAT(core.tracer->Text(), HasSubstr("Release NetWatch"));
}

TEST(NetWatchControllerTest, AsksABusyTaskManagerAgain) {
  fake::StoppedClock clock;
  TestCore core;
  tessel::Object netWatch;
  core.tasks.AddService("NetWatch", &netWatch);
  core.tasks.SetResult("GetService NetWatch", qon::eLocked);
  {
    const auto controller = MakeLogic<NetWatchController>(core.Environment());
    core.Signals().OnStartupDelayed();
    core.tasks.SetResult("GetService NetWatch", 0);
    // Gives the controller time to try again. The release below proves that it did, as the first
    // attempt met a locked task manager.
    clock.Advance(1'000);
  }
  EXPECT_THAT(core.tracer->Text(), HasSubstr("Release NetWatch"));
}

}  // namespace
}  // namespace bl
