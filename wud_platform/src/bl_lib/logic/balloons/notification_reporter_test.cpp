/*
 * Runs the reporter with the real notification map and the real states provider, and only the
 * queue is a fake that records what it is given. The tests cover which balloon an item gets, how
 * the handlers connected to the queue judge balloons, and the silence in init mode. They call the
 * queue's deciders and mergers directly, as the queue itself would.
 */
#include "notification_reporter.h"

#include <gmock/gmock.h>

#include "product_state_notifications.h"
#include "wud_platform/src/bl_lib/logic/product_state/product_states_provider.h"
#include "wud_platform/src/bl_lib/testing/fake_balloon_queue.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl {
namespace {

using ::testing::HasSubstr;
using ::testing::IsEmpty;

class NotificationReporterTest : public ::testing::Test {
 protected:
  // The writer is gone when this returns, so a test can look at the effects of the change right
  // away.
  void Set(const char* item, bool isPresent) {
    ProductStateWriterGuard writer(states.Get());
    isPresent ? writer->AddItem(item, NotifyNone) : writer->RemoveItem(item);
  }

  TestCore core;
  // The order of these members matters: the reporter is built from the core, the queue and the
  // states above it.
  const qon::objptr_t<FakeBalloonQueue> balloons = qon::MakeObject<FakeBalloonQueue>(core.calls);
  const qon::objptr_t<ProductStatesProvider> states =
      MakeLogic<ProductStatesProvider>(core.Environment());
  const qon::objptr_t<NotificationReporter> reporter = MakeLogic<NotificationReporter>(
      core.Environment(), MakeLogic<ProductStateNotifications>(core.Environment()), balloons,
      states);
};

TEST_F(NotificationReporterTest, ShowsABalloonForEachKindOfItem) {
  constexpr auto kGhost = BalloonDisplayMode::kGhost;
  constexpr auto kShow = BalloonDisplayMode::kShow;
  // Each row holds what is expected of a prompt and of a missed report. Malware differs in the
  // notification, riskware in the display mode, and news in neither.
  const struct {
    const char* item;
    enNotification id, missedId;
    BalloonDisplayMode mode, missedMode;
  } cases[] = {
      {"ThreatsMalwareUntreated", eNtfMalwareThreatsUntreated, eNtfThreatsUntreatedCritical, kShow,
       kShow},
      {"ThreatsRiskwareUntreated", eNtfThreatsUntreated, eNtfThreatsUntreated, kGhost, kShow},
      {"ProductHasUnreadNews", eNtfNewsUnread, eNtfNewsUnread, kGhost, kGhost},
  };
  for (const auto& [item, id, missedId, mode, missedMode] : cases) {
    EXPECT_EQ(reporter->ReportNotification(item), qon::sOk);
    EXPECT_EQ(reporter->ReportMissedNotification(item), qon::sOk);
    // In order of the calls: first the prompt balloon, then the missed one.
    const auto shown = balloons->Take();
    ASSERT_EQ(shown.size(), 2u) << item;
    EXPECT_EQ(shown[0].notificationId, id) << item;
    EXPECT_EQ(shown[1].notificationId, missedId) << item;
    EXPECT_EQ(shown[0].displayMode, mode) << item;
    EXPECT_EQ(shown[1].displayMode, missedMode) << item;
    EXPECT_EQ(shown[0].toastTag, "ProductState:" + std::string(item));
  }
  // Neither gives a balloon, but for different reasons: ProductNoEula is mapped to no notification
  // and succeeds, while Unknown isn't mapped at all and fails.
  EXPECT_EQ(reporter->ReportNotification("ProductNoEula"), qon::sOk);
  EXPECT_LT(reporter->ReportNotification("Unknown"), 0);
  EXPECT_THAT(balloons->Take(), IsEmpty());
}

TEST_F(NotificationReporterTest, KeepsTheQueueInStepWithTheState) {
  reporter->ReportNotification("BasesOld");
  reporter->ReportNotification("BasesOld");
  reporter->ReportNotification("TasksDisabled");
  auto shown = balloons->Take();
  // The fake queue doesn't merge by itself, so the repeated item is there twice.
  ASSERT_EQ(shown.size(), 3u);
  EXPECT_TRUE(balloons->mergers(shown[1], shown[0]));
  EXPECT_FALSE(balloons->mergers(shown[2], shown[0]));

  // BasesOld was reported but never added to the state, so its balloon counts as outdated until
  // the item is set below.
  EXPECT_TRUE(balloons->deciders(shown[0], std::nullopt));
  EXPECT_THAT(core.tracer->Text(),
              HasSubstr("Balloon is suppressed because product state BasesOld not actual now"));
  Set("BasesOld", true);
  EXPECT_FALSE(balloons->deciders(shown[0], std::nullopt));
  // Forgets the calls made so far, so that the removal found below can only come from the item's
  // going.
  core.calls->Take();
  Set("BasesOld", false);
  EXPECT_THAT(core.calls->Take(),
              ::testing::Contains("RemoveBalloonsByToastTag ProductState:BasesOld"));
}

TEST_F(NotificationReporterTest, IsQuietInInitMode) {
  core.lifeCycle->isInstallMode = true;
  // Skipping is a success, so the caller can't tell it from a balloon shown.
  EXPECT_EQ(reporter->ReportNotification("BasesOld"), qon::sOk);
  EXPECT_THAT(balloons->Take(), IsEmpty());
}

}  // namespace
}  // namespace bl
