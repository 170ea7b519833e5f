#include "av_engine_scan_level.h"

#include <gmock/gmock.h>

#include "platform/testing/clock.h"
#include "platform/testing/environment.h"
#include "platform/testing/scan_engine.h"
#include "qon/system.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;

struct History final : qon::Object<IUpdateHistory> {
  result_t GetUpdateHistoryValue(UpdateHistoryValue& out) override { return out = value, result; }
  UpdateHistoryValue value = UpdateHistoryValue::kUpdated;
  result_t result = qon::sOk;
};

class AVEngineScanLevelTest : public ::testing::Test {
 protected:
  qon::objptr_t<AVEngineScanLevel> Create() {
    return MakeLogic<AVEngineScanLevel>(core.Environment(), history);
  }
  static std::uint32_t LevelOf(AVEngineScanLevel& logic) {
    std::uint32_t level = 0;
    logic.GetScanLevel(level);
    return level;
  }

  fake::StoppedClock clock;
  TestCore core;
  const qon::objptr_t<History> history = qon::MakeObject<History>();
};

TEST_F(AVEngineScanLevelTest, UsesAllDatabasesAfterTheStart) {
  const auto logic = Create();
  EXPECT_EQ(LevelOf(*logic), 1u);
  core.Signals().OnStartupDelayed();
  EXPECT_EQ(LevelOf(*logic), 2u);
  EXPECT_THAT(core.calls->Take(), ElementsAre("SetScanLevel 2"));

  EXPECT_EQ(logic->SetScanLevel(1, true, true), qon::sOk);
  EXPECT_EQ(logic->SetScanLevel(2, false, false), qon::sFalse);
  EXPECT_EQ(LevelOf(*logic), 1u);
  EXPECT_THAT(core.calls->Take(), ElementsAre("SetScanLevel 1", "ScanLevelOperation Wait"));
}

TEST_F(AVEngineScanLevelTest, KeepsToTheLightDatabasesWhereTheProductWantsIt) {
  core.environment->Set(u"UseLightBasesOnly", u"1");
  const auto logic = Create();
  core.Signals().OnStartupDelayed();
  EXPECT_EQ(LevelOf(*logic), 1u);
  EXPECT_THAT(core.calls->Take(), IsEmpty());
}

TEST_F(AVEngineScanLevelTest, SwitchesALateEngineWhenItStarts) {
  using product::IScanLevelControl;
  core.Get<fake::ScanLevelEvents>().Refuse(qon::eNotReady);
  const auto logic = Create();
  qon::objptr_t<IScanLevelControl> engine;
  ASSERT_EQ(qon::GetInterface(core.Locator(), engine, IScanLevelControl::clsid), qon::sOk);
  core.Register(IScanLevelControl::iid, nullptr, IScanLevelControl::clsid);
  EXPECT_EQ(logic->SetScanLevel(2, false, false), qon::sOk);
  EXPECT_EQ(LevelOf(*logic), 2u);

  core.Register(engine, IScanLevelControl::clsid);
  for (int starts = 0; starts < 2; ++starts) {
    logic->OnAvEngineStarted();
    core.WaitForTasks();
  }
  EXPECT_THAT(core.calls->Take(), ElementsAre("SetScanLevel 2"));
  clock.Advance(600'000);
  EXPECT_THAT(core.calls->Take(), IsEmpty());

  core.Register(IScanLevelControl::iid, nullptr, IScanLevelControl::clsid);
  EXPECT_EQ(logic->SetScanLevel(1, false, false), qon::sOk);
  core.Register(engine, IScanLevelControl::clsid);
  clock.Advance(600'000);
  EXPECT_THAT(core.calls->Take(), ElementsAre("SetScanLevel 1")) << "it was busy, not late";
}

TEST_F(AVEngineScanLevelTest, KnowsWhetherAllDatabasesAreUpdated) {
  const auto logic = Create();
  const auto isFull = [&] {
    bool full = false;
    logic->IsFullUpdateLevel(full);
    return full;
  };
  EXPECT_TRUE(isFull());
  history->value = IUpdateHistory::UpdateHistoryValue::kBeforeInstallation;
  EXPECT_FALSE(isFull());
  history->result = qon::eNotReady;
  EXPECT_TRUE(isFull());
}

}  // namespace
}  // namespace bl
