#include "traffic_interception.h"

#include <gtest/gtest.h>

#include "platform/testing/clock.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl {
namespace {

struct Service final : qon::Object<product::ITrafficInterception> {
  explicit Service(bool& alive) : isAlive(alive) { isAlive = true; }
  ~Service() override { isAlive = false; }
  bool& isAlive;
};

TEST(TrafficInterception, IsHeldFromTheDelayedStartToTheStop) {
  for (const bool isAvailable : {true, false}) {
    TestCore core;
    core.lifeCycle->isSelfDefenceAvailable = isAvailable;
    bool isAlive = false;
    const auto logic = MakeLogic<TrafficInterception>(core.Environment());
    core.Register<product::ITrafficInterception>(qon::MakeObject<Service>(isAlive));
    core.Signals().OnStartupDelayed();
    core.Remove<product::ITrafficInterception>();
    EXPECT_EQ(isAlive, isAvailable);
    core.Signals().OnStartupDelayed();  // fails: the service goes on
    EXPECT_EQ(isAlive, isAvailable);
    core.Signals().OnStop();
    EXPECT_FALSE(isAlive);
  }
}

TEST(TrafficInterception, IsHeldAlsoWhenItComesLate) {
  fake::StoppedClock clock;
  TestCore core;
  core.Remove<product::ITrafficInterception>();
  bool isAlive = false;
  const auto logic = MakeLogic<TrafficInterception>(core.Environment());
  core.Signals().OnStartupDelayed();
  core.Register<product::ITrafficInterception>(qon::MakeObject<Service>(isAlive));
  clock.Advance(1000);
  core.Remove<product::ITrafficInterception>();
  EXPECT_TRUE(isAlive);
}

}  // namespace
}  // namespace bl
