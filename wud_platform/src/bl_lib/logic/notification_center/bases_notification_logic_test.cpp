#include "bases_notification_logic.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "wud_platform/src/bl_lib/logic/product_state/product_states_provider.h"
#include "wud_platform/src/bl_lib/testing/fake_bases_load_handler.h"
#include "wud_platform/src/bl_lib/testing/fake_notifications_publisher.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl::notification_center {
namespace {

using ::testing::ElementsAre;

TEST(BasesNotification, TellsTheMostImportantMatter) {
  constexpr std::nullopt_t unknown = std::nullopt;
  const struct {
    std::set<std::string, std::less<>> states;
    bool isUpdating;
    bool isRollingBack;
    std::optional<bool> isReduced;
    std::optional<bool> grace;
    std::string expected;
  } cases[] = {
      {{"BasesOld"}, true, true, true, false, "BasesUpdateInProgress 1 StopUpdate"},
      {{}, true, true, false, false, "BasesUpdateInProgress 0 StopUpdate"},
      {{"BasesOld"}, true, false, unknown, false, "ObsoletteBasesUpdateInProgress 1 StopUpdate"},
      {{}, false, true, true, false, "BasesRollbackInProgress 0 ShowUpdaterReports"},
      {{"BasesOld"},
       false,
       true,
       false,
       {},
       "ObsoletteBasesRollbackInProgress 3 ShowUpdaterReports"},
      {{"BasesCorrupted", "BasesOld"}, false, false, true, false, "BasesCorrupted 3 UpdateBases"},
      {{}, false, false, true, true, "BasesLimitedGrace 1 UpdateBases"},
      {{"BasesVeryOld"}, false, false, true, unknown, "BasesLimited 3 UpdateBases"},
      {{"BasesVeryOld", "UpdateNeedReboot"}, false, false, false, {}, "BasesVeryOld 3 UpdateBases"},
      {{"BasesOld", "UpdateNeedReboot", "ProductNeedRestart"},
       false,
       false,
       false,
       {},
       "BasesUpdatedAndRebootNeeded 2 Reboot"},
      {{"BasesOld", "ProductNeedRestart"},
       false,
       false,
       false,
       {},
       "BasesUpdatedAndRestartNeeded 2 RestartApplication"},
      {{"BasesOld", "BasesOldGrace"}, false, false, false, {}, "BasesOld 2 UpdateBases"},
      {{"BasesVeryOldGrace", "BasesOldGrace"},
       false,
       false,
       false,
       {},
       "BasesVeryOldGrace 1 UpdateBases"},
      {{"BasesOldGrace", "SomeBasesNeedUpdate"},
       false,
       false,
       false,
       {},
       "BasesOldGrace 1 UpdateBases"},
      {{"SomeBasesNeedUpdate"}, false, false, false, {}, "SomeBasesNeedUpdate 1 UpdateBases"},
      {{"UpdateNeedReboot"}, false, false, unknown, {}, "BasesRelevant 0"},
      {{"BasesOld"}, false, false, unknown, {}, "nothing"},
  };
  for (const auto& c : cases) {
    const auto made =
        DecideOnBases({c.states, c.isUpdating, c.isRollingBack, c.isReduced, c.grace});
    std::string text = "nothing";
    if (made) text = ToString(made->id) + (' ' + std::to_string(made->severity));
    if (made && !made->actions.empty()) text += std::string(" ") + ToString(made->actions[0]);
    EXPECT_EQ(text, c.expected);
  }
}

struct FakeUpdater final : qon::Object<IUpdaterControl> {
  result_t StartUpdater(UpdateStartLevel level) override {
    return level == UpdateStartLevel::kUser ? qon::eLocked : qon::sOk;
  }
  result_t StopUpdater() override { return qon::eNotReady; }
};

struct FakeBasesState final : qon::Object<IBasesState> {
  result_t IsInGracePeriod(bool&) override { return whenAsked(), qon::eNotReady; }
  std::function<void()> whenAsked;
};

TEST(BasesNotification, FollowsWhatHappens) {
  TestCore core;
  const auto publisher = qon::MakeObject<FakeNotificationsPublisher>(core.calls);
  const auto states = MakeLogic<ProductStatesProvider>(core.Environment());
  const auto bases =
      core.Provide<IBasesInfoEventsSubscription>(qon::MakeObject<FakeBasesLoadHandler>());
  const auto basesState = qon::MakeObject<FakeBasesState>();
  const auto logic = MakeLogic<BasesNotificationLogic>(core.Environment(), publisher, states, bases,
                                                       basesState, qon::MakeObject<FakeUpdater>());
  const auto shown = [&] {
    core.WaitForTasks();
    std::vector<std::string> ids;
    for (const auto& record : publisher->Get<BasesNotification>(BlNotificationType::kBases)) {
      ids.push_back(ToString(record.id));
    }
    return ids;
  };
  bases->Load({}, product::BasesType::kReduced);
  EXPECT_THAT(shown(), ElementsAre());
  basesState->whenAsked = [&] { bases->Load({}); };  // newer than the answer on their type
  core.Signals().OnStartup(true);
  EXPECT_THAT(shown(), ElementsAre("BasesRelevant"));
  ProductStateWriterGuard(states.Get())->AddItem("BasesOld", NotifyNone);
  EXPECT_THAT(shown(), ElementsAre("BasesOld"));
  core.tasks.StartTask("Updater");
  EXPECT_THAT(shown(), ElementsAre("ObsoletteBasesUpdateInProgress"));
  core.tasks.Finish("Updater");
  bases->Load({}, product::BasesType::kReduced, BasesInfoEventReason::kRejected);
  EXPECT_THAT(shown(), ElementsAre("BasesOld"));
  bases->Load({}, product::BasesType::kReduced);
  EXPECT_THAT(shown(), ElementsAre("BasesLimited"));
  logic->OnGracePeriodChanged(true);
  EXPECT_THAT(shown(), ElementsAre("BasesLimitedGrace"));

  core.calls->Take();
  logic->OnGracePeriodChanged(true);
  ProductStateWriterGuard(states.Get())->AddItem("TasksDisabled", NotifyNone);
  core.WaitForTasks();
  EXPECT_THAT(core.calls->Take(), ElementsAre());
  EXPECT_EQ(logic->RunBasesUpdate(), qon::eLocked);
  EXPECT_EQ(logic->StopBasesUpdate(), qon::eNotReady);
}

}  // namespace
}  // namespace bl::notification_center
