#include "varn_file_monitor_starter.h"

#include <gmock/gmock.h>

#include "platform/testing/clock.h"
#include "platform/testing/drivers.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl {
namespace {

using ::testing::AllOf;
using ::testing::Each;
using ::testing::ElementsAre;
using ::testing::IsEmpty;
using ::testing::Not;

TEST(VarnFileMonitorStarter, WatchesAsLongAsItLives) {
  TestCore core;
  for (const result_t result : {qon::sOk, qon::eNotReady}) {
    core.Get<fake::FileMonitor>().result = result;
    auto starter = MakeLogic<VarnFileMonitorStarter>(core.Environment());
    core.Signals().OnStartup(false);
    EXPECT_THAT(core.calls->Take(), ElementsAre("FileMonitor SetState 1"));
    starter = nullptr;
    // A driver that is busy is told again.
    EXPECT_THAT(core.calls->Take(), AllOf(Not(IsEmpty()), Each("FileMonitor SetState 4")));
  }
}

TEST(VarnFileMonitorStarter, TriesAgainWhenTheGuardsRun) {
  TestCore core;
  auto& monitor = core.Get<fake::FileMonitor>();
  core.Remove<product::IFileMonitor>();
  const auto starter = MakeLogic<VarnFileMonitorStarter>(core.Environment());
  core.Signals().OnStartup(false);
  core.Register<product::IFileMonitor>(qon::objptr_t<fake::FileMonitor>(&monitor));
  core.Signals().OnStartupDelayed();
  core.Signals().OnStartupDelayed();
  EXPECT_THAT(core.calls->Take(), ElementsAre("FileMonitor SetState 1"));
}

TEST(VarnFileMonitorStarter, TriesUntilABusyDriverWatches) {
  fake::StoppedClock clock;
  TestCore core;
  auto& monitor = core.Get<fake::FileMonitor>();
  monitor.result = qon::eNotReady;
  const auto starter = MakeLogic<VarnFileMonitorStarter>(core.Environment());
  core.Signals().OnStartup(false);
  core.Signals().OnStartupDelayed();
  monitor.result = qon::sOk;
  core.calls->Take();
  clock.Advance(600'000);
  EXPECT_THAT(core.calls->Take(), ElementsAre("FileMonitor SetState 1"));
}

TEST(VarnFileMonitorStarter, StopsNothingThatItDidNotStart) {
  TestCore core;
  core.Remove<product::IFileMonitor>();
  MakeLogic<VarnFileMonitorStarter>(core.Environment());
  core.Signals().OnStartup(false);
  core.lifeCycle->isSelfDefenceAvailable = false;
  MakeLogic<VarnFileMonitorStarter>(core.Environment());
  core.Signals().OnStartup(false);
  EXPECT_THAT(core.calls->Take(), IsEmpty());
}

}  // namespace
}  // namespace bl
