/*
 * Checks the choice of the databases' notification in two ways. The first test feeds facts
 * straight into DecideOnBases and compares the result as text. The second builds the component
 * with fakes and drives it through startup, state changes, tasks and events, reading what was
 * published after each step. Its steps build on one another, so their order matters.
 */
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

// Each expected text is the id, the severity and the first action, if there is one. Most rows set
// several facts at once to show which of them wins.
TEST(BasesNotification, TellsTheMostImportantMatter) {
  enum { kUpdating = 1, kRollingBack = 2 };
  enum Type { kUnknown, kFull, kReduced, kReducedInGrace };
  const struct {
    std::set<std::string, std::less<>> states;
    int running;  // of the two above
    Type type;
    std::string expected;
  } cases[] = {
      {{"BasesOld"}, kUpdating | kRollingBack, kReduced, "BasesUpdateInProgress 1 StopUpdate"},
      {{}, kUpdating | kRollingBack, kFull, "BasesUpdateInProgress 0 StopUpdate"},
      {{"BasesOld"}, kUpdating, kUnknown, "ObsoletteBasesUpdateInProgress 1 StopUpdate"},
      {{}, kRollingBack, kReduced, "BasesRollbackInProgress 0 ShowUpdaterReports"},
      {{"BasesOld"}, kRollingBack, kFull, "ObsoletteBasesRollbackInProgress 3 ShowUpdaterReports"},
      {{"BasesCorrupted", "BasesOld"}, 0, kReduced, "BasesCorrupted 3 UpdateBases"},
      {{}, 0, kReducedInGrace, "BasesLimitedGrace 1 UpdateBases"},
      {{"BasesVeryOld"}, 0, kReduced, "BasesLimited 3 UpdateBases"},
      {{"BasesVeryOld", "UpdateNeedReboot"}, 0, kFull, "BasesVeryOld 3 UpdateBases"},
      {{"BasesOld", "UpdateNeedReboot", "ProductNeedRestart"},
       0,
       kFull,
       "BasesUpdatedAndRebootNeeded 2 Reboot"},
      {{"BasesOld", "ProductNeedRestart"},
       0,
       kFull,
       "BasesUpdatedAndRestartNeeded 2 RestartApplication"},
      {{"BasesOld", "BasesOldGrace"}, 0, kFull, "BasesOld 2 UpdateBases"},
      {{"BasesVeryOldGrace", "BasesOldGrace"}, 0, kFull, "BasesVeryOldGrace 1 UpdateBases"},
      {{"BasesOldGrace", "SomeBasesNeedUpdate"}, 0, kFull, "BasesOldGrace 1 UpdateBases"},
      {{"SomeBasesNeedUpdate"}, 0, kFull, "SomeBasesNeedUpdate 1 UpdateBases"},
      {{"UpdateNeedReboot"}, 0, kUnknown, "BasesRelevant 0"},
      {{"BasesOld"}, 0, kUnknown, "nothing"},
  };
  for (const auto& c : cases) {
    // Both task facts are always set, since a masked zero becomes false and not a missing value.
    // The 2 of kRollingBack becomes true.
    BasesFacts facts{.activeStates = c.states,
                     .isUpdating = c.running & kUpdating,
                     .isRollingBack = c.running & kRollingBack};
    // For kUnknown the type stays missing. For kReduced the grace period stays missing, which has
    // to give the critical BasesLimited.
    if (c.type != kUnknown) facts.isReduced = c.type != kFull;
    if (c.type == kReducedInGrace) facts.isInGracePeriod = true;
    const auto made = DecideOnBases(facts);
    std::string text = "nothing";
    if (made) text = ToString(made->id) + (' ' + std::to_string(made->severity));
    if (made && !made->actions.empty()) text += std::string(" ") + ToString(made->actions[0]);
    EXPECT_EQ(text, c.expected);
  }
}

struct FakeUpdater final : qon::Object<IUpdaterControl> {
  result_t StartUpdater(UpdateStartLevel level) override {
    // Fails for the user's level alone, so the test can tell from the result which level was
    // passed on.
    return level == UpdateStartLevel::kUser ? qon::eLocked : qon::sOk;
  }
  result_t StopUpdater() override { return qon::eNotReady; }
};

struct FakeBasesState final : qon::Object<IBasesState> {
  // Runs the hook in the middle of startup and then fails, so the grace period stays unknown.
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
    // Publishing happens in a posted task, so reading without waiting could show the previous
    // list.
    core.WaitForTasks();
    std::vector<std::string> ids;
    for (const auto& record : publisher->Get<BasesNotification>(BlNotificationType::kBases)) {
      ids.push_back(ToString(record.id));
    }
    return ids;
  };
  // Nothing is shown yet, because the product states and both task facts are still missing.
  bases->Load({}, product::BasesType::kReduced);
  EXPECT_THAT(shown(), ElementsAre());
  // Tasks that cannot be asked after count as not running, so startup still reaches a decision.
  core.tasks.SetResult("GetProfileInfo Updater", qon::eNotReady);
  core.tasks.SetResult("GetProfileInfo RollbackUpdate", qon::eNotReady);
  // Runs after the type was asked. Were that earlier answer kept, BasesLimited would be shown
  // instead of BasesRelevant.
  basesState->whenAsked = [&] { bases->Load({}); };  // newer than the answer on their type
  core.Signals().OnStartup(true);
  EXPECT_THAT(shown(), ElementsAre("BasesRelevant"));
  ProductStateWriterGuard(states.Get())->AddItem("BasesOld", NotifyNone);
  EXPECT_THAT(shown(), ElementsAre("BasesOld"));
  core.tasks.StartTask("Updater");
  EXPECT_THAT(shown(), ElementsAre("ObsoletteBasesUpdateInProgress"));
  core.tasks.Finish("Updater");
  // The rejected load says reduced but must be ignored: BasesOld stays, where an accepted one
  // gives BasesLimited just below.
  bases->Load({}, product::BasesType::kReduced, BasesInfoEventReason::kRejected);
  EXPECT_THAT(shown(), ElementsAre("BasesOld"));
  bases->Load({}, product::BasesType::kReduced);
  EXPECT_THAT(shown(), ElementsAre("BasesLimited"));
  logic->OnGracePeriodChanged(true);
  EXPECT_THAT(shown(), ElementsAre("BasesLimitedGrace"));

  // Empties the record of calls, so that what follows is judged alone. A repeated grace value and
  // a state that is not watched must publish nothing.
  core.calls->Take();
  logic->OnGracePeriodChanged(true);
  ProductStateWriterGuard(states.Get())->AddItem("TasksDisabled", NotifyNone);
  core.WaitForTasks();
  EXPECT_THAT(core.calls->Take(), ElementsAre());
  // The updater's errors must come back unchanged, and eLocked also proves that the update was
  // started at the user's level.
  EXPECT_EQ(logic->RunBasesUpdate(), qon::eLocked);
  EXPECT_EQ(logic->StopBasesUpdate(), qon::eNotReady);
}

}  // namespace
}  // namespace bl::notification_center
