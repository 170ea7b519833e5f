/*
 * Drives the notification centre through a test environment: sets are published as the sources
 * would publish them, then read back as the lines and status texts a user would get. Most tests
 * rest on two helpers that turn the result into text, one going through the user's own view and
 * the other asking the centre directly. Change events arrive by way of the environment's tasks, so
 * the tests that count them wait for the tasks first. Each test has a fresh centre, and nothing
 * published in one is seen in another.
 */
#include "notification_center_logic.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <latch>

#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl::notification_center {
namespace {

using ::testing::ElementsAre;

using Type = BlNotificationType;

struct Listener final : qon::Object<INotificationCenterEvents> {
  // The comma operator counts the call first and then yields the success code.
  result_t OnNotificationsChanged() override { return ++count, qon::sOk; }
  // Atomic, since the call may come from a thread other than the one that reads the count.
  std::atomic<int> count{0};
};

class NotificationCenter : public ::testing::Test {
 protected:
  template <class Record>
  result_t Publish(Type type, const std::vector<Record>& records) {
    // Each record is wrapped in a std::any of exactly the type Record, which is what the
    // conversion casts back to. The severity passed is 0, so a 2 or 3 expected below comes from
    // the records or from an override, not from this argument.
    return center->PublishBlNotifications(type,
                                          std::vector<std::any>(records.begin(), records.end()), 0);
  }
  // "Protection 3: BasesOld 2 UpdateBases"
  std::vector<std::string> Shown(const std::string& userId = "S-1") {
    qon::objptr_t<IUserNotificationCenter> view;
    EXPECT_EQ(center->CreateUserNotificationCenter(userId, view.Ref()), qon::sOk);
    std::vector<NotificationGroup> groups;
    EXPECT_EQ(view->GetNotifications(groups), qon::sOk);
    std::vector<std::string> lines;
    for (const NotificationGroup& group : groups) {
      lines.push_back(group.name + ' ' + std::to_string(group.severity) + ':');
      for (const qon::anyptr_t& any : group.notifications) {
        const auto& notification = *any.As<Notification>();
        lines.push_back(notification.id + ' ' + std::to_string(notification.severity));
        // Actions go on the line of their notification, in the order in which they are offered.
        for (const std::string& action : notification.actions) lines.back() += ' ' + action;
      }
    }
    return lines;
  }
  std::string Status(const std::string& userId = "S-1") {
    AggregatedStatus status;
    EXPECT_EQ(center->GetAggregatedStatus(userId, status), qon::sOk);
    std::string text = status.status;
    // After the name come severity, critical, warning and recommendation counts:
    // "ProtectionCritical 3 1 1 2" is severity 3 with one critical, one warning and two
    // recommendations.
    for (std::uint32_t number : {status.severity, status.criticalCount, status.warningCount,
                                 status.recommendationsCount}) {
      text += ' ' + std::to_string(number);
    }
    return text;
  }

  // Declared before the centre, which is built from its environment, and so destroyed after it.
  TestCore core;
  const qon::objptr_t<FerrinNotificationCenterLogic> center =
      MakeLogic<FerrinNotificationCenterLogic>(core.Environment());
};

TEST_F(NotificationCenter, ShowsWhatIsMeantForThisProduct) {
  using Threat = ThreatActionId;
  // The exclusion action is given twice because both copies must go. ProcessThreat and RebootOS
  // remain, the latter under the name Reboot.
  Publish<ThreatNotification>(Type::kThreats,
                              {{.actions = {Threat::AddThreatToExclusionList, Threat::ProcessThreat,
                                            Threat::AddThreatToExclusionList, Threat::RebootOS},
                                .id = ThreatNotificationId::ThreatsMalwareUntreated,
                                .severity = 3}});
  using Bases = BasesActionId;
  Publish<BasesNotification>(
      Type::kBases, {{.actions = {Bases::ShowUpdaterSettings, Bases::ShowKnowledgeBase},
                      .id = BasesNotificationId::BasesLimited,
                      .severity = 3},
                     {.actions = {Bases::Reboot}, .id = BasesNotificationId::BasesRelevant}});
  using Advice = RecommendationNotificationId;
  // Four recommendations go in and two come out; leaving some out is no error.
  Publish<RecommendationsNotification>(
      Type::kRecommendations,
      {{.id = Advice::UpdateNotAuto},
       {.id = Advice::NewVersionAvailable},
       {.id = Advice::NyqDisabled},
       {.actions = {RecommendationActionId::RestartOs}, .id = Advice::UpgradeNeedReboot}});
  // Threats were published first but stand last: the order follows the names under which the
  // sources are kept, not the time of publishing. BasesLimited went in with severity 3 and comes
  // out with 2.
  EXPECT_THAT(Shown(), ElementsAre("Protection 3:", "BasesLimited 2", "BasesRelevant 0 Reboot",
                                   "NewVersionAvailable 0", "UpgradeNeedReboot 0 Reboot",
                                   "ThreatsMalwareUntreated 3 ProcessThreat Reboot"));
  // BasesRelevant has severity 0 like the two recommendations, yet the last count is 2, not 3.
  EXPECT_EQ(Status(), "ProtectionCritical 3 1 1 2");
}

TEST_F(NotificationCenter, KeepsTheFormerSetWhenANewOneCannotBeShown) {
  const std::vector<std::string> shown = {"Protection 2:", "BasesOld 2"};
  const BasesNotification good{.id = BasesNotificationId::BasesOld, .severity = 2};
  ASSERT_EQ(Publish<BasesNotification>(Type::kBases, {good}), qon::sOk);

  BasesNotification unknownId = good, unknownAction = good, unknownPayload = good;
  unknownId.id = static_cast<BasesNotificationId>(15);
  unknownAction.actions = {static_cast<BasesActionId>(7)};
  unknownPayload.data = qon::anyptr_t(AggregatedStatus());
  // The good record comes first, so this also shows that a set is refused whole: what was
  // converted before the failure is not shown.
  EXPECT_EQ(Publish<BasesNotification>(Type::kBases, {good, unknownId}), qon::eInvalidArgument);
  EXPECT_EQ(Publish<BasesNotification>(Type::kBases, {unknownAction}), qon::eInvalidArgument);
  EXPECT_EQ(Publish<BasesNotification>(Type::kBases, {unknownPayload}), qon::eUnknownException);
  // The inner braces make one default record, not an empty set. It holds the wrong type for the
  // bases, so the cast fails.
  EXPECT_EQ(Publish<ThreatNotification>(Type::kBases, {{}}), qon::eUnknownException);
  EXPECT_EQ(Publish<BasesNotification>(Type{7}, {good}), qon::eUnexpected);
  EXPECT_EQ(center->SetNotifications("Protection", "Bases", {qon::anyptr_t(AggregatedStatus())},
                                     std::nullopt),
            qon::eInvalidArgument);
  EXPECT_EQ(Shown(), shown);

  // An empty set is valid, unlike the refused ones, and replaces the former. The group stays, with
  // severity 0 and no entries.
  EXPECT_EQ(Publish<BasesNotification>(Type::kBases, {}), qon::sOk);
  EXPECT_THAT(Shown(), ElementsAre("Protection 0:"));
}

TEST_F(NotificationCenter, ShowsEachUserHisOwnNews) {
  const auto news = [](const char* user, std::uint32_t count) {
    return IpmNewsNotification{.data = qon::anyptr_t(IpmNewsData{count}), .userId = user};
  };
  Publish<IpmNewsNotification>(Type::kIpmNews, {news("S-1", 3), news("S-2", 5)});
  std::vector<NotificationGroup> groups;
  center->GetNotifications("S-2", groups);
  ASSERT_EQ(groups.at(0).notifications.size(), 1u);
  EXPECT_EQ(groups[0].notifications[0].As<NotificationWithIpmNewsData>()->unreadCount, 5u);
  // A user without news of his own still gets the group, only empty.
  EXPECT_THAT(Shown("S-3"), ElementsAre("NewsGroup 0:"));
  EXPECT_EQ(Status("S-1"), "NoProblems 1 0 0 0");

  // An override counts even when its source has no notifications: severity becomes 3 while the
  // three counts stay 0.
  center->SetNotifications("Other", "Source", {}, 3);
  EXPECT_EQ(Status("S-1"), "ProtectionCritical 3 0 0 0");
}

TEST_F(NotificationCenter, TellsTheUserInterfacesOfEachChange) {
  const auto listener = qon::MakeObject<Listener>();
  qon::objptr_t<INotificationCenterEventsSubscription> events;
  ASSERT_EQ(center->GetEventsSubscription(0, events.Ref()), qon::sOk);
  events->Subscribe(listener.Get());
  Publish<BasesNotification>(Type::kBases, {});
  // The same empty set again still counts as a change, hence two calls below.
  Publish<BasesNotification>(Type::kBases, {});
  core.WaitForTasks();
  EXPECT_EQ(listener->count, 2);
  // Once the product is stopping, publishing no longer reaches the listeners, so the count stays
  // at 2.
  core.lifeCycle->isStopping = true;
  Publish<BasesNotification>(Type::kBases, {});
  core.WaitForTasks();
  EXPECT_EQ(listener->count, 2);
}

TEST_F(NotificationCenter, ThreadsOfUserInterfacesDoNotWaitForEachOther) {
  struct Waiting final : qon::Object<INotificationCenterEvents> {
    explicit Waiting(std::latch& l) : both(l) {}
    // Blocks until the other listener has been called too. Were they called one after the other,
    // the first would wait for ever and the test would hang rather than fail.
    result_t OnNotificationsChanged() override { return both.arrive_and_wait(), qon::sOk; }
    std::latch& both;
  };
  std::latch both(2);
  const auto first = qon::MakeObject<Waiting>(both), second = qon::MakeObject<Waiting>(both);
  center->Subscribe(first.Get());
  center->Subscribe(second.Get());
  Publish<BasesNotification>(Type::kBases, {});
  core.WaitForTasks();
}

}  // namespace
}  // namespace bl::notification_center
