// News on their whole way through the product: the server offers them, they are downloaded, checked
// and unpacked, the user is told of them, reads them, and hears no more when they are withdrawn.
#include <gmock/gmock.h>

#include <filesystem>
#include <thread>

#include "ferrin/src/bl_fe/testing/test_product.h"
#include "platform/testing/clock.h"
#include "platform/testing/content_server.h"
#include "platform/windows/file_security.h"
#include "platform/windows/path.h"
#include "wud_platform/bl/interfaces/content_service.h"
#include "wud_platform/bl/interfaces/eula.h"
#include "wud_platform/bl/interfaces/ipm_user_preferences.h"
#include "wud_platform/bl/interfaces/notification_center.h"
#include "wud_platform/bl/interfaces/nyq_info.h"
#include "wud_platform/bl/interfaces/persistent_storage.h"
#include "wud_platform/bl/interfaces/product_update.h"
#include "wud_platform/bl/signal_hub.h"
#include "wud_platform/src/ipm/content_updates.h"
#include "wud_platform/src/ipm/updates/testing/content_site.h"
#include "wud_platform/src/product_update/update_record.h"

namespace bl::ipm {
namespace {

using notification_center::INotificationCenter;
using notification_center::NotificationGroup;
using notification_center::NotificationWithIpmNewsData;

// A free function, because the fixture's member initializers call it as soon as the product member
// exists.
std::u16string DataFolder(fake::Host& host) {
  std::u16string folder;
  host.environment->Expand(u"%DataFolder%", folder);
  return folder;
}

// Carries content from a fake server to the user's notifications. Start and Stop may be used
// several times in one test: the product object with its drives stays, so a second Start acts as a
// restart on the same stored data.
class Content : public ::testing::Test {
 protected:
  Content() {
    // The product says itself what it is.
    product.Remove<IRequestParameters>();
    // The environment is set here because the product is loaded only later, in Start.
    product.environment->Set(u"Localization", u"en");
    product.environment->Set(u"IpmUpdateStartupDelay", u"60");
  }

  void Start(bool acceptsAgreement = true) {
    // A failed assertion leaves Start only, and the calling test goes on.
    ASSERT_EQ(product.Load(), qon::sOk);
    product.GetService<INyqParticipation>()->SetParticipant(true);
    product.SendStartup();
    if (acceptsAgreement) product.GetService<IEula>()->Accept();
    product.ConnectUserInterface();
    // Given by hand, so that the tests need not wait for the delayed start.
    product.Core().GetStateProvider()->OnStartupDelayedEvent();
    product.WaitForTasks();
  }
  void Stop() {
    product.SendPrepareToStop();
    product.Unload();
  }

  // The id serves as content id, as folder name and as the page's text, so a test can tell whose
  // page it reads. The star in the uri is replaced by the language: "a" ends up as en/a/en.htm.
  ContentReference OfferNews(const std::string& id) {
    NewsContainer news;
    news.items = {{.contentId = id, .title = u"News", .contentUri = u"*.htm"}};
    UpdatableSettings settings;
    settings.Items = {qon::anyptr_t(news)};
    return site.Offer(id, {{"meta.xml", site.Describe(settings)}, {"en.htm", "<p>" + id}});
  }
  // Lets the server be asked at its time.
  void Update(std::vector<ContentReference> content) {
    // The answer must be in place before the clock moves, as the move makes the request due. It
    // also asks for the next request in 3600 seconds, which is the step of 3600'000 ms that the
    // next Update takes.
    product.Get<fake::ContentServer>().Answer(
        qon::anyptr_t(Response{.content = std::move(content), .secondsTillNextRequest = 3600}));
    clock.Advance(3600'000);
    product.WaitForTasks();
    // A second, short step for whatever the first round has put on a timer.
    clock.Advance(1001);
    product.WaitForTasks();
  }
  // As the product does: it stores the language before it tells of it.
  void ChangeLanguage(const std::string& before, const std::string& now) {
    product.environment->Set(u"Localization", qon::FromUtf8(now));
    product.Core().Signals().OnLocalizationChanged(before, now);
    product.WaitForTasks();
    clock.Advance(1001);
    product.WaitForTasks();
  }
  std::size_t CountRequests() {
    product.WaitForTasks();
    // Takes the requests away, so each count covers only the time since the last one.
    return product.Get<fake::ContentServer>().TakeRequests().size();
  }
  // "UnreadNews 2", or nothing when there are no news.
  std::string Shown() {
    qon::objptr_t<notification_center::IUserNotificationCenter> center;
    product.GetService<INotificationCenter>()->CreateUserNotificationCenter(product.UserSid(),
                                                                            center.Ref());
    std::vector<NotificationGroup> groups;
    center->GetNotifications(groups);
    for (const NotificationGroup& group : groups) {
      for (const qon::anyptr_t& notification : group.notifications) {
        // Notifications of other kinds give null and are passed over; the first one about news
        // decides the result.
        const auto* const news = notification.As<NotificationWithIpmNewsData>();
        if (news) return news->id + ' ' + std::to_string(news->unreadCount);
      }
    }
    return {};
  }

  // The order matters: the folders are computed from the product, and the site is built from both.
  fake::StoppedClock clock;
  TestProduct product;
  const ContentFolders folders{DataFolder(product), DataFolder(product) + u"\\ipm\\control", {}};
  ContentSite site{product, folders};
};

TEST_F(Content, ReachesTheUserAndIsWithdrawn) {
  Start();
  EXPECT_EQ(Shown(), "");
  Update({OfferNews("a"), OfferNews("b")});
  EXPECT_EQ(Shown(), "UnreadNews 2") << product.tracer->Text();

  qon::anyptr_t content;
  const auto news = [&] {
    std::vector<qon::anyptr_t> items;
    product.GetService<IContentService>()->GetContentArray(NewsItem::serid, nullptr, items);
    return items;
  };
  const std::u16string uri = news().at(0).As<NewsItem>()->contentUri;
  EXPECT_TRUE(uri.starts_with(u"file:///C:/") && uri.ends_with(u"/ipm/custom/en/a/en.htm"))
      << qon::ToUtf8(uri);

  // Others find the preferences by any of their interfaces.
  qon::objptr_t<IIpmUserPreferences> preferences;
  product.GetService<IIpmUserPreferencesStorage>()->GetUserPreferences(product.UserSid(),
                                                                       preferences.Ref());
  preferences->MarkAsRead("a");
  // Released here, so that nothing of the product is still held when Stop unloads it.
  preferences = nullptr;
  product.GetService<IIpmPreferencesByUser>()->MarkAsRead(product.UserSid(), "b");
  product.WaitForTasks();
  EXPECT_EQ(Shown(), "AllNewsAreRead 0");

  // All of it outlives a restart.
  Stop();
  Start();
  EXPECT_EQ(Shown(), "AllNewsAreRead 0");
  // Of the two, "a" is remembered as read from before the restart and "b" is no longer offered, so
  // only "c" counts as unread.
  Update({OfferNews("a"), OfferNews("c")});
  EXPECT_EQ(Shown(), "UnreadNews 1");
  // An answer without content withdraws everything, from the notifications and from the content
  // service alike.
  Update({});
  EXPECT_EQ(Shown(), "");
  EXPECT_EQ(news().size(), 0u);
  Stop();
}

// Former versions have left the folders such that each user could add to them.
TEST_F(Content, IsNoUsersThoughHeCouldAddToIt) {
  namespace fs = std::filesystem;
  const fs::path root = windows::NativePath(DataFolder(product) + u"\\ipm");
  const auto addsFiles = [&] {
    std::string added;
    // From here to RevertToSelf the files are written as an ordinary user; the product's own work
    // must not run in between.
    windows::ImpersonateLoggedOnUser({*windows::ConvertStringSidToSid(u"S-1-5-21-1-2-3-1009")});
    for (const fs::directory_entry& entry : fs::recursive_directory_iterator(root)) {
      const std::u16string file = windows::WindowsPath(entry.path().string()) + u"\\his.htm";
      // Tries each folder below the root, though not the root itself, which the iterator does not
      // yield. An empty result means that the user could write to none of them.
      if (entry.is_directory() && windows::WriteFileAtomically(file, "his")) {
        added += entry.path().filename().string() + ' ';
      }
    }
    windows::RevertToSelf();
    return added;
  };
  Start();
  Update({OfferNews("a"), OfferNews("b")});
  EXPECT_EQ(Shown(), "UnreadNews 2");
  EXPECT_EQ(addsFiles(), "");
  Stop();

  // Rebuilds by hand the state described above the test, for every folder below the root.
  const windows::Sid users = *windows::ConvertStringSidToSid(windows::kUsers);
  for (const fs::directory_entry& entry : fs::recursive_directory_iterator(root)) {
    if (!entry.is_directory()) continue;
    windows::SetFileAccessList(windows::WindowsPath(entry.path().string()),
                               {{users, windows::GENERIC_READ, 3}, {users, 0x116, 2}});
  }
  const std::u16string page = DataFolder(product) + u"\\ipm\\custom\\en\\a\\en.htm";
  const windows::Sid user = *windows::ConvertStringSidToSid(u"S-1-5-21-1-2-3-1009");
  product.drives.Write(page, "his");  // by a folder that he had made for the downloads
  windows::SetFileOwner(page, user);
  Start();
  // The page of "a" now belongs to the user and no longer counts, so only "b" is left. The next
  // update brings "a" back with its own text and closes the folders again.
  EXPECT_EQ(Shown(), "UnreadNews 1");
  Update({OfferNews("a"), OfferNews("b")});
  EXPECT_EQ(Shown(), "UnreadNews 2");
  EXPECT_EQ(windows::ReadWholeFile(page), "<p>a");
  EXPECT_EQ(addsFiles(), "");
  Stop();
}

TEST_F(Content, IsAskedForWithTheUsersConsentOnly) {
  constexpr std::uint64_t kDay = 24 * 3600'000;
  Start(/*acceptsAgreement=*/false);
  clock.Advance(kDay);
  // A whole day passes without the agreement and no request is made. Accepting it then leads to
  // one request at once, without the clock moving.
  EXPECT_EQ(CountRequests(), 0u);
  product.GetService<IEula>()->Accept();
  EXPECT_EQ(CountRequests(), 1u);
  clock.Advance(kDay);
  EXPECT_GT(CountRequests(), 1u);
  product.GetService<INyqParticipation>()->SetParticipant(false);
  clock.Advance(kDay);
  EXPECT_EQ(CountRequests(), 0u);
  Stop();
}

TEST_F(Content, FollowsTheLanguageWithoutANetwork) {
  Start();
  Update({OfferNews("a")});
  EXPECT_EQ(Shown(), "UnreadNews 1");
  // From here on the server only fails, so what is shown after the language changes can come only
  // from what is already stored.
  product.Get<fake::ContentServer>().Answer({}, qon::eNotReady);
  ChangeLanguage("en", "de");
  EXPECT_EQ(Shown(), "");
  EXPECT_EQ(product.GetService<IContentService>()->IsContentUpToDate(), qon::sFalse);
  // The English news were kept while German was set, so they return without a download.
  ChangeLanguage("de", "en");
  EXPECT_EQ(Shown(), "UnreadNews 1");
  Stop();
}

TEST_F(Content, WithdrawsANewVersionOnlyWhenTheServerSaysSo) {
  VerCheck version{.contentId = "version", .version = u"99.0.0.1"};
  UpdatableSettings settings;
  settings.Items = {qon::anyptr_t(version)};
  // Builds the record anew from the storage each time, so it shows what would also be found after
  // a restart.
  const auto offered = [&] {
    product.WaitForTasks();
    return product_update::UpdateRecord(product.Locator(),
                                        product.Core().GetService<IPersistentStorage>())
        .contentId.Get();
  };
  // New versions wait for a user interface.
  const auto listener = qon::MakeObject<qon::Object<IProductUpdateEvents>>();
  const auto start = [&] {
    Start();
    product.GetService<IProductUpdateEventsSubscription>()->Subscribe(listener.Get());
  };
  // Unsubscribes while the product is still loaded, since the service is gone after Stop.
  const auto stop = [&] {
    product.GetService<IProductUpdateEventsSubscription>()->Unsubscribe(listener.Get());
    Stop();
  };
  start();
  Update({site.Offer("version", {{"meta.xml", site.Describe(settings)}})});
  EXPECT_EQ(offered(), u"version");
  // A failing server is no withdrawal: the version has to survive the change of language, a day
  // and a restart. Only the empty answer further down removes it.
  product.Get<fake::ContentServer>().Answer({}, qon::eNotReady);
  ChangeLanguage("en", "de");
  clock.Advance(24 * 3600'000);
  stop();
  start();
  EXPECT_EQ(offered(), u"version");
  Update({});
  EXPECT_EQ(offered(), u"");
  stop();
}

TEST_F(Content, HoldsNoStopWhileItsServerSaysNothing) {
  Start();
  auto& server = product.Get<fake::ContentServer>();
  server.TakeRequests();
  // The request is received but not answered, so that Stop meets an update in the middle of its
  // work.
  server.Hold();
  clock.Advance(3600'000);
  while (server.TakeRequests().empty()) std::this_thread::yield();
  // The server's worker is waited for, but the update has ended before.
  std::jthread patience([&] {
    while (product.tracer->Text().find("Finished, err = 0x80000051") == std::string::npos) {
      std::this_thread::yield();
    }
    // Stop blocks until the server's worker is free, so this must happen on another thread. It
    // comes only after the trace shows the end of the update; had the update waited for the
    // server, the test would hang.
    server.GoOn();
  });
  Stop();
}

TEST_F(Content, IsAskedForAgainThoughItsServerSaysNothing) {
  Start();
  auto& server = product.Get<fake::ContentServer>();
  server.TakeRequests();
  server.Hold();
  for (int requests = 0; requests < 3; ++requests) {
    // Each round needs a fresh request although the earlier ones are still unanswered; the loop
    // below does not end without one.
    clock.Advance(3 * 3600'000);
    while (server.TakeRequests().empty()) std::this_thread::yield();
  }
  // Releases the held requests before Stop, which would otherwise wait for the server's worker.
  server.GoOn();
  Stop();
}

}  // namespace
}  // namespace bl::ipm
