#include "am_background_activities.h"

#include <gmock/gmock.h>

#include "platform/product/scan_engine.h"
#include "wud_platform/src/bl_lib/testing/test_environment.h"

namespace bl {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;

TEST(AMBackgroundActivities, AreSuspendedByTheFirstAndResumedByTheLast) {
  TestEnvironment host;
  const auto activities = MakeLogic<AMBackgroundActivities>(host.Environment());
  const auto isAllowed = [&] {
    bool allowed = false;
    activities->IsAllowed(allowed);
    return allowed;
  };
  activities->Resume();  // nothing was suspended
  EXPECT_THAT(host.calls->Take(), IsEmpty());
  activities->Suspend();
  activities->Suspend();
  activities->Resume();
  EXPECT_FALSE(isAllowed());
  EXPECT_THAT(host.calls->Take(), ElementsAre("OnBackgroundActivitiesSuspended"));
  activities->Resume();
  EXPECT_TRUE(isAllowed());
  EXPECT_THAT(host.calls->Take(), ElementsAre("OnBackgroundActivitiesResumed"));

  host.Remove<product::IBackgroundActivitiesEvents>();
  activities->Suspend();
  EXPECT_FALSE(isAllowed());
}

}  // namespace
}  // namespace bl
