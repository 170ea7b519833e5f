/*
 * Runs the news component against fake content, preferences and a fake publisher, and checks the
 * counts that it publishes. The first test follows one user from connecting to reading his news.
 * The second refuses one user's preferences and checks that the others are still served and that
 * the refused one is asked again later. Each check first waits for the tasks, because the
 * component publishes from them.
 */
#include "ipm_news_notification_logic.h"

#include <unistd.h>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/testing/clock.h"
#include "platform/testing/machine.h"
#include "wud_platform/src/bl_lib/testing/fake_notifications_publisher.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl::notification_center {
namespace {

struct FakeContent final : qon::Object<ipm::IContentService> {
  result_t GetContentArray(qon::SerialId, const ipm::ContentLocale*,
                           std::vector<qon::anyptr_t>& items) override {
    return items = news, qon::sOk;
  }
  result_t SubscribeToContentArrayUpdates(qon::SerialId, const ipm::ContentLocale*,
                                          ipm::IContentUpdatesSubscriber* sink) override {
    // Fails the test if the component subscribes a second time while the first subscription lasts.
    EXPECT_FALSE(subscriber);
    return subscriber = qon::objptr_t<ipm::IContentUpdatesSubscriber>(sink), qon::sOk;
  }
  result_t UnsubscribeFromContentUpdates(ipm::IContentUpdatesSubscriber*) override {
    return subscriber = nullptr, qon::sOk;
  }
  std::vector<qon::anyptr_t> news;
  qon::objptr_t<ipm::IContentUpdatesSubscriber> subscriber;
};

// The same for every user.
struct FakePreferences final
    : qon::Object<ipm::IIpmUserPreferencesStorage, ipm::IIpmUserPreferences,
                  EventsSubscriptionImpl<ipm::IIpmPreferencesEventsSubscription>> {
  result_t GetUserPreferences(const std::string& sid, ipm::IIpmUserPreferences** out) override {
    // Refuses before the output is touched, which is the failure that the second test relies on.
    if (sid == refusedUser) return qon::eNotReady;
    // Detach passes the reference on to the caller, who receives a raw pointer.
    return *out = qon::objptr_t<ipm::IIpmUserPreferences>(this).Detach(), qon::sOk;
  }
  result_t IsRead(const std::string& id, bool& isRead) override {
    return isRead = read.contains(id), qon::sOk;
  }
  result_t GetUserSettings(bool& isOn) override { return isOn = wantsNews, qon::sOk; }
  // Changing the fields below tells the component nothing, so a test calls this afterwards.
  void Tell() { NotifySinks(&ipm::IIpmPreferencesEvents::OnIpmPreferencesChanged); }

  std::set<std::string> read;
  bool wantsNews = true;
  std::string refusedUser;
};

TEST(IpmNewsNotification, CountsWhatTheUserHasNotRead) {
  TestCore core;
  const auto publisher = qon::MakeObject<FakeNotificationsPublisher>(core.calls);
  const auto content = qon::MakeObject<FakeContent>();
  const auto preferences = qon::MakeObject<FakePreferences>();
  auto logic =
      MakeLogic<IpmNewsNotificationLogic>(core.Environment(), publisher, content, preferences);
  // The unread news of each user.
  const auto shown = [&] {
    core.WaitForTasks();
    std::vector<std::uint32_t> counts;
    for (const auto& record : publisher->Get<IpmNewsNotification>(BlNotificationType::kIpmNews)) {
      counts.push_back(record.data.As<IpmNewsData>()->unreadCount);
      // The id and the count must agree: UnreadNews goes with a count above 0, and the other id
      // with 0.
      const bool isAnyUnread = record.id == IpmNewsNotificationId::UnreadNews;
      EXPECT_EQ(isAnyUnread, counts.back() != 0);
      EXPECT_TRUE(record.userId && record.userId->starts_with("S-1-"));
    }
    return counts;
  };
  using Counts = std::vector<std::uint32_t>;
  const auto pid = static_cast<std::uint32_t>(getpid());
  core.Signals().OnGuiReady(pid);
  // The same process connects twice and must still be one user. Otherwise the counts below would
  // have two elements.
  core.Signals().OnGuiReady(pid);
  // No startup has come yet, so connecting alone publishes nothing.
  EXPECT_EQ(shown(), Counts());
  core.calls->Take();
  core.Signals().OnStartupDelayed();
  EXPECT_EQ(shown(), Counts());
  // With no news the startup still publishes, exactly once, and the list is empty.
  EXPECT_EQ(core.calls->Take().size(), 1u);
  // A repeated startup must not subscribe again, which FakeContent checks.
  core.Signals().OnStartupDelayed();

  content->news = {qon::anyptr_t(ipm::NewsItem{.contentId = "1"}),
                   qon::anyptr_t(ipm::NewsItem{.contentId = "2", .countsForEveryone = true})};
  // The listener ignores the items passed here. The component reads them anew through
  // GetContentArray, so content->news has to be set first.
  content->subscriber->OnContentArrayUpdated(content->news);
  // One element with the value 2, for one user with two unread items.
  EXPECT_EQ(shown(), Counts{2});
  preferences->wantsNews = false;
  preferences->Tell();
  // Item "1" no longer counts for a user who wants no news, but "2" counts for everyone.
  EXPECT_EQ(shown(), Counts{1});
  preferences->read = {"2"};
  preferences->Tell();
  // The user is still told, now with a count of 0. An empty list would be a failure here.
  EXPECT_EQ(shown(), Counts{0});

  // Destroying the component must unsubscribe its listener.
  logic = nullptr;
  EXPECT_FALSE(content->subscriber);
}

TEST(IpmNewsNotification, ARefusedAnswerHidesNoNewsForLong) {
  fake::StoppedClock clock;
  fake::Machine machine;
  // Process 88 belongs to the user of the machine's session, so it connects a different user from
  // the one who runs this test.
  machine->processes.push_back({.id = 88, .user = machine->sessions.at(0).user});
  const std::string user = "S-1-5-21-1-2-3-1001";
  TestCore core;
  const auto publisher = qon::MakeObject<FakeNotificationsPublisher>(core.calls);
  const auto content = qon::MakeObject<FakeContent>();
  const auto preferences = qon::MakeObject<FakePreferences>();
  const auto logic =
      MakeLogic<IpmNewsNotificationLogic>(core.Environment(), publisher, content, preferences);
  const auto shown = [&] {
    core.WaitForTasks();
    // Keyed by whether the record is for the user above, so a missing key means that nothing was
    // published for that side.
    std::map<bool, std::uint32_t> counts;  // of the user's news, and of the others'
    for (const auto& record : publisher->Get<IpmNewsNotification>(BlNotificationType::kIpmNews)) {
      counts[record.userId == user] = record.data.As<IpmNewsData>()->unreadCount;
    }
    return counts;
  };
  using Counts = std::map<bool, std::uint32_t>;
  content->news = {qon::anyptr_t(ipm::NewsItem{.contentId = "1"}),
                   qon::anyptr_t(ipm::NewsItem{.contentId = "2"})};
  preferences->refusedUser = user;
  core.Signals().OnGuiReady(88);
  core.Signals().OnGuiReady(static_cast<std::uint32_t>(getpid()));
  core.Signals().OnStartupDelayed();
  // The refused user has no earlier answer to fall back on and is absent, while the other one gets
  // his 2.
  EXPECT_EQ(shown(), (Counts{{false, 2}}));
  preferences->refusedUser.clear();
  // No signal is sent here. Moving the clock is what lets the retry run and ask the user again.
  clock.Advance(1000);
  EXPECT_EQ(shown(), (Counts{{false, 2}, {true, 2}}));

  preferences->refusedUser = user;
  preferences->read = {"1"};
  preferences->Tell();
  // Item "1" is now read for both, as the preferences are shared. The other user drops from 2 to
  // 1, while the refused one keeps the 2 that he was told last.
  EXPECT_EQ(shown(), (Counts{{false, 1}, {true, 2}}));
}

}  // namespace
}  // namespace bl::notification_center
