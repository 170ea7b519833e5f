/*
 * Tests how recommendations are merged, how product states become recommendations, and how the
 * offered actions are carried out. A fake publisher keeps the published sets and notes the calls
 * in the log of the test environment, so a test can check both what was published and whether
 * anything was. Taking the calls empties the log, which lets a later check see only newer ones.
 */
#include "recommendations_notification_logic.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "force_update_recommendations_logic.h"
#include "wud_platform/src/bl_lib/logic/product_state/product_states_provider.h"
#include "wud_platform/src/bl_lib/testing/fake_notifications_publisher.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl::notification_center {
namespace {

using ::testing::ElementsAre;

// Refuses only joining, so an access error from EnableNyq shows both that it asked to join and
// that it passed the result on.
struct FailingNyq final : qon::Object<INyqParticipation> {
  result_t SetParticipant(bool isParticipant) override {
    return isParticipant ? qon::eAccessDenied : qon::sOk;
  }
};

class Recommendations : public ::testing::Test {
 protected:
  std::vector<RecommendationNotificationId> Shown() {
    std::vector<RecommendationNotificationId> ids;
    for (const auto& record :
         publisher->Get<RecommendationsNotification>(BlNotificationType::kRecommendations)) {
      ids.push_back(record.id);
    }
    return ids;
  }

  // Comes first because the publisher and the logic below are built from it.
  TestCore core;
  const qon::objptr_t<FakeNotificationsPublisher> publisher =
      qon::MakeObject<FakeNotificationsPublisher>(core.calls);
  const qon::objptr_t<RecommendationsNotificationLogic> logic =
      MakeLogic<RecommendationsNotificationLogic>(core.Environment(),
                                                  qon::MakeObject<qon::Object<IPluginsSupport>>(),
                                                  qon::MakeObject<FailingNyq>(), publisher);
};

using Id = RecommendationNotificationId;

TEST_F(Recommendations, AreMergedOnceAllSourcesHaveSpoken) {
  EXPECT_EQ(logic->AddNotificationsSource("b"), qon::sOk);
  // Added after "b" on purpose: the merged set follows the names, so the records of "a" still come
  // first below.
  EXPECT_EQ(logic->AddNotificationsSource("a"), qon::sOk);
  EXPECT_EQ(logic->AddNotificationsSource("b"), qon::eAlreadyExists);
  EXPECT_EQ(logic->OnNotificationsChanged("c", {}), qon::eInvalidArgument);
  EXPECT_EQ(logic->OnNotificationsChanged("b", {{.id = Id::NyqDisabled}}), qon::sOk);
  // "b" has reported but "a" has not, so nothing is published yet.
  EXPECT_THAT(core.calls->Take(), ElementsAre());
  logic->OnNotificationsChanged("a", {{.id = Id::BackupNoTask}, {.id = Id::CompatibilityMode}});
  EXPECT_THAT(Shown(), ElementsAre(Id::BackupNoTask, Id::CompatibilityMode, Id::NyqDisabled));
  // An empty report withdraws the records of "a" and leaves those of "b".
  logic->OnNotificationsChanged("a", {});
  EXPECT_THAT(Shown(), ElementsAre(Id::NyqDisabled));
}

TEST_F(Recommendations, TellOfANewVersionBeforeItsRestart) {
  const auto states = MakeLogic<ProductStatesProvider>(core.Environment());
  const auto source = MakeLogic<ForceUpdateRecommendationsLogic>(core.Environment(), states, logic);
  core.Signals().OnStartup(true);
  // Startup alone leads to one publication, before any state has been added.
  EXPECT_THAT(core.calls->Take(), ElementsAre("PublishBlNotifications 5"));
  const auto add = [&](const char* item) {
    // The guard is a temporary and is gone at the end of this statement, so the writing is over
    // before the test looks at the result.
    ProductStateWriterGuard(states.Get())->AddItem(item, NotifyNone);
  };
  add("ProductForceUpdateNeedReboot");
  EXPECT_THAT(Shown(), ElementsAre(Id::UpgradeNeedReboot));
  add("NewVersionAvailable");
  // The state that asks for a restart is still set, but its recommendation gives way to the new
  // version.
  EXPECT_THAT(Shown(), ElementsAre(Id::NewVersionAvailable));
  // Drops the calls made so far, so that the check below sees only what "BasesOld" causes, which
  // is nothing.
  core.calls->Take();
  add("BasesOld");
  EXPECT_THAT(core.calls->Take(), ElementsAre());
}

TEST_F(Recommendations, AreCarriedOut) {
  EXPECT_EQ(logic->EnableAutoUpdate(), qon::sOk);
  EXPECT_EQ(core.tasks.Profile("Updater").m_cfg.schedule.mode, tessel::ScheduleMode::kAutomatic);
  // Makes the write of the profile fail, not the read, to show that its error reaches the caller.
  core.tasks.SetResult("SetProfileInfo Updater", qon::eAccessDenied);
  EXPECT_EQ(logic->EnableAutoUpdate(), qon::eAccessDenied);
  EXPECT_EQ(logic->EnableNyq(), qon::eAccessDenied);
}

}  // namespace
}  // namespace bl::notification_center
