#include "show_missed_balloons.h"

#include <gmock/gmock.h>

#include "platform/tessel/messages.h"
#include "wud_platform/bl/interfaces/product_state_balloon.h"
#include "wud_platform/bl/product_sync_data.h"
#include "wud_platform/src/bl_lib/logic/product_state/product_states_provider.h"
#include "wud_platform/src/bl_lib/testing/fake_balloon_queue.h"
#include "wud_platform/src/bl_lib/testing/fake_bases_load_handler.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;

struct Reporter final : qon::Object<INotificationReporter> {
  result_t ReportMissedNotification(const std::string& item) override {
    return items.push_back(item), qon::sOk;
  }
  std::vector<std::string> Take() { return std::exchange(items, {}); }
  std::vector<std::string> items;
};

class ShowMissedBalloonsTest : public ::testing::Test {
 protected:
  ShowMissedBalloonsTest() {
    ProductStateWriterGuard writer(states.Get());
    for (const char* item : {"BasesOld", "BasesCorrupted", "TasksDisabled", "ProductIsBeta"}) {
      writer->AddItem(item, NotifyNone);
    }
  }

  TestCore core;
  const qon::objptr_t<Reporter> reporter = qon::MakeObject<Reporter>();
  const qon::objptr_t<ProductStatesProvider> states =
      MakeLogic<ProductStatesProvider>(core.Environment());
  const qon::objptr_t<FakeBasesLoadHandler> bases = qon::MakeObject<FakeBasesLoadHandler>();
  const qon::objptr_t<FakeBalloonQueue> balloons = qon::MakeObject<FakeBalloonQueue>(core.calls);
  const qon::objptr_t<ShowMissedBalloons> missed =
      MakeLogic<ShowMissedBalloons>(core.Environment(), reporter, states, bases, balloons);
};

TEST_F(ShowMissedBalloonsTest, ReportsOnceWhatIsThereOutsideTheInitMode) {
  bases->Load({});
  core.lifeCycle->isInstallMode = true;
  core.Signals().OnGuiReady(1);
  EXPECT_THAT(reporter->Take(), IsEmpty());
  core.lifeCycle->isInstallMode = false;
  missed->OnInitModeReset();
  EXPECT_THAT(reporter->Take(), ElementsAre("TasksDisabled", "BasesCorrupted", "BasesOld"));
  core.Signals().OnGuiReady(1);
  EXPECT_THAT(reporter->Take(), IsEmpty());
}

TEST_F(ShowMissedBalloonsTest, LeavesOutWhatTheUserHasSeenAlready) {
  bases->Load({});
  const auto show = [this](const char16_t* item, BalloonDisplayMode mode) {
    BalloonData balloon;
    balloon.displayMode = mode;
    balloon.payload = qon::anyptr_t(ProductStateBalloonInfo{.stateName = item});
    balloons->shownHandlers(balloon);
  };
  show(u"TasksDisabled", BalloonDisplayMode::kShow);
  show(u"BasesOld", BalloonDisplayMode::kGhost);
  missed->OnInitModeReset();
  EXPECT_THAT(reporter->Take(), ElementsAre("BasesCorrupted", "BasesOld"));
  core.Environment().SendMessage(tessel::kBalloonClass, tessel::kShowMissedBalloons);
  EXPECT_THAT(reporter->Take(), ElementsAre("TasksDisabled", "BasesCorrupted", "BasesOld"));
}

TEST_F(ShowMissedBalloonsTest, RepeatsItWhenAskedToAndKnowsWhenBasesDontCount) {
  bases->Load({}, product::BasesType::kReduced);
  ProductSyncDataAccessor(core.Core(), true).GetData().isUpdaterRunning = true;
  core.Signals().OnGuiReady(1);
  EXPECT_THAT(reporter->Take(), ElementsAre("TasksDisabled"));
  core.Environment().SendMessage(tessel::kBalloonClass, tessel::kShowMissedBalloons);
  EXPECT_THAT(reporter->Take(), ElementsAre("TasksDisabled"));
}

}  // namespace
}  // namespace bl
