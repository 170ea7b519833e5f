#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/tessel/records/schedule.h"
#include "platform/testing/clock.h"
#include "wud_platform/src/bl_lib/testing/fake_balloon_queue.h"
#include "wud_platform/src/bl_lib/testing/fake_bases_load_handler.h"
#include "wud_platform/src/bl_lib/testing/fake_notifications_publisher.h"
#include "wud_platform/src/bl_lib/testing/fake_scheduler.h"

namespace bl {
namespace {

using ::testing::ElementsAre;

TEST(FakeScheduler, TellsTheComponentsWhatIsDue) {
  fake::StoppedClock clock;
  TestCore core;
  core.Provide<IScheduler>(qon::MakeObject<FakeScheduler>(core));
  std::vector<std::uint32_t> events;
  core.Signals().OnScheduledEvent.Connect([&](std::uint32_t id) { events.push_back(id); });

  const auto scheduler = core.Environment().GetScheduler();
  EXPECT_EQ(scheduler->GetSchedule(1), qon::eNotFound);
  EXPECT_EQ(scheduler->SetSimpleSchedule(1, {.delay = 60, .name = "once", .flag = true}), qon::sOk);
  EXPECT_EQ(scheduler->SetSimpleSchedule(2, {.period = 50, .delay = 10, .name = "often"}),
            qon::sOk);
  EXPECT_EQ(scheduler->GetSchedule(1), qon::sOk);
  clock.Advance(59'999);
  EXPECT_THAT(events, ElementsAre(2));
  clock.Advance(1);
  EXPECT_THAT(events, ElementsAre(2, 1, 2));
  EXPECT_EQ(scheduler->GetSchedule(1), qon::eNotFound);  // its only run is over
  EXPECT_EQ(scheduler->DeleteSchedule(2), qon::sOk);
  clock.Advance(600'000);
  EXPECT_EQ(events.size(), 3u);
  EXPECT_THAT(core.calls->Take(),
              ElementsAre("SetSimpleSchedule 0x00000001 0 60", "SetSimpleSchedule 0x00000002 50 10",
                          "DeleteSchedule 0x00000002"));
}

TEST(FakeBalloonQueue, KeepsWhatIsShownAndAsksTheHandlers) {
  const auto calls = std::make_shared<fake::CallLog>();
  const auto balloons = qon::MakeObject<FakeBalloonQueue>(calls);
  balloons->ShowBalloon(eNtfNewsUnread, {});
  balloons->ShowBalloon(eNtfNewsUnread, qon::anyptr_t(tessel::cTaskSchedule()), {.toastTag = "n"});
  EXPECT_THAT(calls->Take(), ElementsAre("ShowBalloon eNtfNewsUnread"));
  const auto shown = balloons->Take();
  ASSERT_EQ(shown.size(), 1u);
  EXPECT_EQ(shown[0].toastTag, "n");
  EXPECT_EQ(shown[0].category, 4u);

  EXPECT_FALSE(balloons->deciders(shown[0], std::nullopt));
  balloons->ConnectDecider([](const BalloonData& balloon, const std::optional<BalloonUiState>&) {
    return balloon.notificationId == eNtfNewsUnread;
  });
  EXPECT_TRUE(balloons->deciders(shown[0], std::nullopt));
}

TEST(FakeNotificationsPublisher, KeepsTheEarlierNotificationsWhenItFails) {
  using namespace notification_center;
  const auto publisher =
      qon::MakeObject<FakeNotificationsPublisher>(std::make_shared<fake::CallLog>());
  const auto publish = [&](std::vector<std::any> records) {
    return publisher->PublishBlNotifications(BlNotificationType::kBases, records, 0);
  };
  EXPECT_EQ(publish({BasesNotification{.id = BasesNotificationId::BasesOld}}), qon::sOk);
  publisher->result = qon::eInvalidArgument;
  EXPECT_EQ(publish({}), qon::eInvalidArgument);
  const auto bases = publisher->Get<BasesNotification>(BlNotificationType::kBases);
  ASSERT_EQ(bases.size(), 1u);
  EXPECT_EQ(bases[0].id, BasesNotificationId::BasesOld);
}

struct BasesListener final : qon::Object<IBasesInfoEvents> {
  qon::result_t OnBasesInfoChanged(const product::BasesInfo& info, product::BasesType,
                                   BasesInfoEventReason) override {
    return recordCount = info.recordCount, qon::sOk;
  }
  std::uint32_t recordCount = 0;
};

TEST(FakeBasesLoadHandler, TellsOfLoadedBases) {
  const auto bases = qon::MakeObject<FakeBasesLoadHandler>();
  const auto listener = qon::MakeObject<BasesListener>();
  bases->Subscribe(listener.Get());
  product::BasesInfo info;
  EXPECT_EQ(bases->GetBasesInfo(info), qon::eNotReady);
  bases->Load({.recordCount = 7});
  EXPECT_EQ(listener->recordCount, 7u);
  EXPECT_EQ(bases->GetBasesInfo(info), qon::sOk);
  EXPECT_EQ(info.recordCount, 7u);
}

}  // namespace
}  // namespace bl
