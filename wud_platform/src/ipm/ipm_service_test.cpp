/*
 * Drives IPMService with a faked network, cloud switch, agreement and update, over content files
 * on a test drive. Nothing is downloaded: a test writes the files that an update would leave and
 * calls updates.Finish, upon which the service reloads its content and tells its subscribers.
 * Updates, event sink and subscribers write to one log, core.calls, so the order of events across
 * them can be checked, and Take empties it between steps. The last test reads from several threads
 * while updates finish.
 */
#include "ipm_service.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <thread>

#include "ipm_parameters_configurator.h"
#include "platform/testing/clock.h"
#include "platform/testing/drive_root.h"
#include "qon/filesystem.h"
#include "wud_platform/bl/interfaces/eula.h"
#include "wud_platform/src/bl_lib/logic/settings/persistent_storage.h"
#include "wud_platform/src/bl_lib/testing/fake_scheduler.h"
#include "wud_platform/src/ipm/testing/content_files.h"

namespace bl::ipm {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::UnorderedElementsAre;

// Calling onPaid with true suspends updates, and with false allows them again.
struct FakeNetwork final : qon::Object<ICostAwareNetworking> {
  Connection SubscribePaidConnection(std::function<void(bool)> handler) override {
    return onPaid.Connect(std::move(handler));
  }
  Signal<void(bool)> onPaid;
};

// Poke hands back a state other than sOk unchanged, so sFalse and eNotReady both keep an update
// from starting.
struct FakeSwitch final : qon::Object<INyqSwitch> {
  result_t GetState() override { return state; }
  std::atomic<result_t> state{qon::sOk};
};

struct FakeAgreement final : qon::Object<IEula> {
  // The comma operator stores the answer first and then makes sOk the result of the function.
  result_t IsAccepted(bool& accepted) override { return accepted = isAccepted, qon::sOk; }
  std::atomic<bool> isAccepted{true};
};

// The updates that the service has made. They run when the test says so. Logs "Start a,b": the ids
// of the content that is known.
struct FakeUpdates {
  struct Update final : qon::Object<IContentUpdate> {
    Update(FakeUpdates& all, ContentUpdateSettings s) : updates(all), settings(std::move(s)) {}
    // Does no work and returns at once: the update counts as running until the test calls Finish.
    // With an error in startResult it ends right here.
    result_t Start(IThreadPool*) override {
      std::vector<std::string> ids;
      for (const ContentReference& item : settings.known) ids.push_back(item.id);
      updates.calls->Add("Start", ids);
      return updates.startResult;
    }
    result_t Stop() override {
      updates.calls->Add("Stop");
      // Runs inside Stop, so a test can call the service back at the very moment it is stopping
      // its update.
      updates.onStop();
      return qon::sOk;
    }
    FakeUpdates& updates;
    const ContentUpdateSettings settings;
  };

  // Make is handed over as a plain function pointer and can carry no object, so the newest
  // FakeUpdates puts itself into s_all for Make to find.
  explicit FakeUpdates(std::shared_ptr<fake::CallLog> log) : calls(std::move(log)) { s_all = this; }
  static qon::objptr_t<IContentUpdate> Make(ContentUpdateSettings settings) {
    s_all->last = qon::MakeObject<Update>(*s_all, std::move(settings));
    return s_all->last;
  }
  // Needs an update in last, so it may be called only between a Poke that started one and its
  // Finish.
  IUpdateContentTaskObserver& Observer() const { return *last->settings.observer; }
  void Finish(result_t result) {
    // last is emptied before the observer is called, because the service may make the next update
    // within that call and Make puts it into last. The local pointer keeps the finished update
    // alive until the call returns.
    const auto finished = std::exchange(last, nullptr);
    finished->settings.observer->OnUpdateFinished(result);
  }

  static inline FakeUpdates* s_all;
  const std::shared_ptr<fake::CallLog> calls;
  qon::objptr_t<Update> last;
  result_t startResult = qon::sOk;
  std::function<void()> onStop = [] {};
};

// Logs "started", "response 60" and "synchronized 1".
struct EventsSink final : qon::Object<IServerContentUpdateEvents> {
  explicit EventsSink(std::shared_ptr<fake::CallLog> log) : calls(std::move(log)) {}
  result_t OnContentUpdateStarted() override { return calls->Add("started"), qon::sOk; }
  result_t OnServerResponse(const Response& response) override {
    return calls->Add("response", response.secondsTillNextRequest), qon::sOk;
  }
  result_t OnContentSynchronized(result_t result) override {
    return calls->Add("synchronized", result), qon::sOk;
  }
  const std::shared_ptr<fake::CallLog> calls;
};

struct Subscriber final : qon::Object<IContentUpdatesSubscriber> {
  explicit Subscriber(std::shared_ptr<fake::CallLog> log) : calls(std::move(log)) {}
  result_t OnContentUpdated(const qon::anyptr_t& content, bool) override {
    // Empty content is logged as "updated -". It stands for a withdrawal or, for a subscriber of
    // type 0, for a mere check.
    calls->Add("updated", content ? content.As<VerCheck>()->contentId : std::string("-"));
    return qon::sOk;
  }
  result_t OnContentArrayUpdated(const std::vector<qon::anyptr_t>& items) override {
    return calls->Add("updated array", items.size()), qon::sOk;
  }
  const std::shared_ptr<fake::CallLog> calls;
};

struct Reader final : qon::Object<IContentRequestCallback> {
  explicit Reader(std::shared_ptr<fake::CallLog> log) : calls(std::move(log)) {}
  result_t OnContentReady(const qon::anyptr_t& content, bool) override {
    return calls->Add("ready", content.As<VerCheck>()->contentId), qon::sOk;
  }
  const std::shared_ptr<fake::CallLog> calls;
};

class IpmServiceTest : public ::testing::Test {
 protected:
  IpmServiceTest() {
    // Folder, locale and agreement are set before Restart, so the first service begins in en with
    // the agreement accepted.
    core.environment->Set(u"DataFolder", u"C:\\Data");
    core.environment->Set(u"Localization", u"en");
    core.Provide<IScheduler>(qon::MakeObject<FakeScheduler>(core));
    core.Register<IEula>(agreement);
    Restart();
  }
  // Finishing one update may start the next, so EndUpdates goes on until none is left. Otherwise
  // the service and its update would keep each other alive after the test.
  ~IpmServiceTest() override { EndUpdates(); }

  // The service and its last update hold each other.
  void EndUpdates() {
    while (updates.last) updates.Finish(qon::sOk);
  }
  // The old service is let go before the new one is made. Drive and environment stay as they are,
  // so a test can see what a new service learns from the values stored by the one before.
  void Restart() {
    EndUpdates();
    service = nullptr;
    service = MakeLogic<IPMService>(
        core.Environment(),
        qon::objptr_t<IIpmParametersConfigurator>(
            MakeLogic<IpmParametersConfigurator>(core.Environment())),
        nullptr, network,
        qon::objptr_t<IPersistentStorage>(MakeLogic<PersistentStorage>(core.Environment())), cloud,
        nullptr, &FakeUpdates::Make);
  }
  // The environment must change before the signal is sent: the service ignores both texts of the
  // signal and looks the locale up.
  void ChangeLocale(const char16_t* locale) {
    core.environment->Set(u"Localization", locale);
    core.Signals().OnLocalizationChanged("before", "now");
  }

  static qon::anyptr_t Version(std::string id) { return qon::anyptr_t(VerCheck{.contentId = id}); }
  // Wraps the item so that it counts only where the filter fits, for example in one locale or
  // within a span of dates.
  static qon::anyptr_t VersionFor(SettingsFilter filter, std::string id) {
    FilteredSettings settings;
    settings.Filter = std::move(filter);
    settings.Items = {Version(std::move(id))};
    return qon::anyptr_t(settings);
  }
  // The item has no filter, so it serves any locale: a product in fr with no downloads gets "1
  // (default)".
  void WriteDefault(std::string id) {
    files.Write(u"C:\\Data\\ipm\\default\\a\\meta.xml", {Version(id)});
  }
  // As an update leaves it.
  void WriteCustom(const std::u16string& locale, std::string id) {
    const std::u16string folder = u"C:\\Data\\ipm\\custom\\" + locale;
    // Each locale has a folder with one subfolder per item and an index that lists them. An item
    // missing from the index is not part of the content, so both files are needed.
    files.Write(folder + u"\\" + qon::FromUtf8(id) + u"\\meta.xml", {Version(id)});
    files.WriteIndex(folder, {id});
  }
  // "id", or "id (default)"
  std::string Get() {
    qon::anyptr_t content;
    bool isDefault = false;
    // Any result but sOk becomes "-", so this does not tell an error from content that is not
    // there.
    if (service->GetContent(VerCheck::serid, nullptr, content, &isDefault) != qon::sOk) return "-";
    return content.As<VerCheck>()->contentId + (isDefault ? " (default)" : "");
  }
  std::vector<std::string> Take() { return core.calls->Take(); }

  fake::StoppedClock clock;
  fake::DriveRoot drives;
  // Must stand before updates, sink and subscriber, which take its call log when they are built.
  // The service is declared last and is therefore destroyed before all that it uses here.
  TestCore core;
  const ContentFiles files{core, core.Environment()};
  FakeUpdates updates{core.calls};
  const qon::objptr_t<FakeNetwork> network = qon::MakeObject<FakeNetwork>();
  const qon::objptr_t<FakeSwitch> cloud = qon::MakeObject<FakeSwitch>();
  const qon::objptr_t<EventsSink> sink = qon::MakeObject<EventsSink>(core.calls);
  const qon::objptr_t<Subscriber> subscriber = qon::MakeObject<Subscriber>(core.calls);
  const qon::objptr_t<FakeAgreement> agreement = qon::MakeObject<FakeAgreement>();
  qon::objptr_t<IPMService> service;
};

TEST_F(IpmServiceTest, PrefersWhatWasDownloadedForTheLocale) {
  // An update that ends before anybody has read content loads nothing. The files written below are
  // therefore found by the first Get.
  EXPECT_EQ(service->OnUpdateFinished(qon::sOk), qon::sOk);
  EXPECT_THAT(core.tracer->Text(), HasSubstr("Postpone content reload"));
  WriteDefault("1");
  WriteCustom(u"en", "2");
  WriteCustom(u"de", "3");
  EXPECT_EQ(Get(), "2");
  qon::anyptr_t none;
  // Content is loaded but holds nothing of this type, which gives sFalse and not an error.
  EXPECT_EQ(service->GetContent(NewsItem::serid, nullptr, none, nullptr), qon::sFalse);

  std::vector<ContentWithOrigin> items;
  EXPECT_EQ(service->GetContentArrayWithOrigin(VerCheck::serid, nullptr, items), qon::sOk);
  ASSERT_EQ(items.size(), 2u);
  EXPECT_EQ(items[0].content.As<VerCheck>()->contentId, "2");
  EXPECT_TRUE(!items[0].isDefault && items[1].isDefault);
  // One empty entry is passed in to show that items are appended: 1 + 2 found = 3.
  std::vector<qon::anyptr_t> contents = {none};
  EXPECT_EQ(service->GetContentArray(VerCheck::serid, nullptr, contents), qon::sOk);
  EXPECT_EQ(contents.size(), 3u);

  // The files of en are gone and those of de stay, yet Get still gives 2 from what the service has
  // loaded.
  EXPECT_EQ(service->CleanCustomContent(), qon::sOk);
  EXPECT_EQ(qon::filesystem::CheckExists(u"C:\\Data\\ipm\\custom\\en"), qon::sFalse);
  EXPECT_EQ(qon::filesystem::CheckExists(u"C:\\Data\\ipm\\custom\\de"), qon::sOk);
  EXPECT_EQ(Get(), "2");
}

TEST_F(IpmServiceTest, LivesWithWhatContentThereIs) {
  EXPECT_EQ(Get(), "-");
  EXPECT_THAT(core.tracer->Text(), HasSubstr("Failed to load IPM content, err = 0x8000004c"));
  service->SubscribeToContentUpdates(VerCheck::serid, nullptr, subscriber.Get());
  service->Poke(PokeReason::kScheduled);
  // The file appears while the update runs, so its end brings "updated 2". The next update
  // succeeds with the folder gone, which makes the loss a withdrawal: "updated -".
  WriteCustom(u"en", "2");
  updates.Finish(qon::sOk);
  EXPECT_EQ(Get(), "2");
  service->Poke(PokeReason::kScheduled);
  qon::filesystem::RemoveAll(u"C:\\Data\\ipm\\custom");
  updates.Finish(qon::sOk);
  EXPECT_THAT(Take(), ElementsAre("Start ", "updated 2", "Start 2", "updated -"));

  service->Poke(PokeReason::kScheduled);
  // With a default item there the lack of downloads is only noted in the trace, and Get gives the
  // default one.
  WriteDefault("1");
  updates.Finish(qon::sOk);
  EXPECT_EQ(Get(), "1 (default)");
  EXPECT_THAT(core.tracer->Text(),
              HasSubstr("500 bl\t[IPMService]\tFailed to load custom IPM content (default content "
                        "is available), err = 0x8000004c"));
}

// They are known, though there is nothing in them to show.
TEST_F(IpmServiceTest, FetchesUpdatePackagesOnce) {
  const std::u16string folder = u"C:\\Data\\ipm\\custom\\en";
  // Four ids are listed and one is reported as known. package has a readable meta.xml, damaged has
  // a broken one, gone has no folder, and the two dots lead out of the folder.
  files.WriteIndex(folder, {"package", "damaged", "..", "gone"});
  drives.Write(folder + u"\\damaged\\meta.xml", "<broken");
  files.WriteIndex(folder + u"\\package", {});
  // An index without ids, moved to the name meta.xml, makes a file that can be read but has no
  // item in it.
  qon::filesystem::MoveFile(folder + u"\\package\\index.xml", folder + u"\\package\\meta.xml");
  service->Poke(PokeReason::kScheduled);
  EXPECT_THAT(Take(), ElementsAre("Start package"));
}

TEST_F(IpmServiceTest, FetchesAgainWhatIsDamaged) {
  const std::u16string folder = u"C:\\Data\\ipm\\custom\\en";
  WriteCustom(u"en", "good");
  files.WriteIndex(folder, {"good", "damaged", "gone", "for others"});
  drives.Write(folder + u"\\damaged\\meta.xml", "<broken");
  // A readable record of some other type. The id is reported as known although Get has nothing to
  // give from it, while damaged and gone are left out.
  drives.Write(folder + u"\\for others\\meta.xml", R"(<record serid="0x12345678"/>)");
  EXPECT_EQ(Get(), "good");
  service->Poke(PokeReason::kScheduled);
  EXPECT_THAT(Take(), ElementsAre("Start good,for others"));
}

TEST_F(IpmServiceTest, LearnsItsLocaleAsSoonAsThereIsOne) {
  WriteDefault("1");
  core.environment->Set(u"Localization", u"xx");
  // Without a usable locale nothing can be loaded, and naming one in the call does not help, as
  // the error for en shows.
  EXPECT_EQ(Get(), "-");
  const ContentLocale english{"en", ""};
  qon::anyptr_t content;
  EXPECT_LT(service->GetContent(VerCheck::serid, &english, content, nullptr), 0);
  // No signal is sent here: the service tries again by itself at the next question.
  core.environment->Set(u"Localization", u"en");
  EXPECT_EQ(Get(), "1 (default)");
}

TEST_F(IpmServiceTest, TellsOfNewContentAfterAnUpdate) {
  WriteDefault("1");
  service->Subscribe(sink.Get());
  EXPECT_EQ(service->SubscribeToContentUpdates(VerCheck::serid, nullptr, subscriber.Get()),
            qon::sOk);
  EXPECT_EQ(service->SubscribeToContentUpdates(VerCheck::serid, nullptr, subscriber.Get()),
            qon::eAlreadyDone);
  EXPECT_EQ(service->SubscribeToContentArrayUpdates(VerCheck::serid, nullptr, subscriber.Get()),
            qon::sOk);
  // No update has succeeded yet, so no locale is stored as served.
  EXPECT_EQ(service->IsContentUpToDate(), qon::sFalse);

  EXPECT_EQ(service->Poke(PokeReason::kScheduled), qon::sOk);
  updates.Observer().OnServerResponse({.secondsTillNextRequest = 60});
  // The new file is on the disk, but the service goes on giving the content it has loaded until
  // the update ends.
  WriteCustom(u"en", "2");
  EXPECT_EQ(Get(), "1 (default)");
  EXPECT_THAT(Take(), ElementsAre("started", "Start ", "response 60"));
  updates.Finish(qon::sOk);
  // The array has two items, the downloaded 2 and the default 1. Subscribers hear of the content
  // before the sink hears "synchronized", so whoever acts on that event acts after the news is
  // out.
  EXPECT_THAT(Take(), ElementsAre("updated 2", "updated array 2", "synchronized 0"));
  EXPECT_EQ(service->IsContentUpToDate(), qon::sOk);

  // An item may change under its id.
  service->Poke(PokeReason::kScheduled);
  // No file is changed here, so the news that follows comes from this call. The result sFalse
  // reaches the sink as "synchronized 1".
  updates.Observer().OnContentChanged("2");
  updates.Finish(qon::sFalse);
  EXPECT_THAT(Take(),
              ElementsAre("started", "Start 2", "updated 2", "updated array 2", "synchronized 1"));
  service->UnsubscribeFromContentUpdates(subscriber.Get());
  // The first call has ended both the single and the array subscription, so the second one finds
  // nothing.
  EXPECT_EQ(service->UnsubscribeFromContentUpdates(subscriber.Get()), qon::eNotFound);
  service->Poke(PokeReason::kScheduled);
  // A failed update takes away the mark left by earlier successes.
  updates.Finish(qon::eNotReady);
  EXPECT_EQ(service->IsContentUpToDate(), qon::sFalse);
  service->Unsubscribe(sink.Get());
}

TEST_F(IpmServiceTest, UpdatesOnceMoreForAllWhoAskMeanwhile) {
  service->Subscribe(sink.Get());
  service->Poke(PokeReason::kScheduled);
  // Two more requests lead to one more run, not two. For the sink both runs are one
  // synchronization: "started" comes once, and "synchronized" only after the second run.
  EXPECT_EQ(service->Poke(PokeReason::kScheduled), qon::eAlreadyDone);
  EXPECT_EQ(service->Poke(PokeReason::kContentRequested), qon::eAlreadyDone);
  EXPECT_THAT(Take(), ElementsAre("started", "Start "));
  updates.Finish(qon::sOk);
  EXPECT_THAT(Take(), ElementsAre("Start "));
  // The first run has succeeded, but what was asked for during it is still being fetched, so the
  // content does not count as up to date.
  EXPECT_EQ(service->IsContentUpToDate(), qon::sFalse);
  updates.Finish(qon::sOk);
  EXPECT_THAT(Take(), ElementsAre("synchronized 0"));
  EXPECT_EQ(service->IsContentUpToDate(), qon::sOk);

  // What cannot start has ended.
  updates.startResult = qon::eNotFound;
  // The error goes to the caller and to the sink alike. The next Poke gives sOk and not
  // eAlreadyDone, so a failed start leaves nothing marked as running.
  EXPECT_EQ(service->Poke(PokeReason::kScheduled), qon::eNotFound);
  EXPECT_THAT(Take(),
              ElementsAre("started", "Start ", "synchronized " + std::to_string(qon::eNotFound)));
  updates.startResult = qon::sOk;
  EXPECT_EQ(service->Poke(PokeReason::kScheduled), qon::sOk);
  service->Unsubscribe(sink.Get());
}

// Only the request needs the network.
TEST_F(IpmServiceTest, HasTheContentOfANewLocaleAtOnce) {
  WriteDefault("1");
  WriteCustom(u"en", "2");
  WriteCustom(u"de", "3");
  EXPECT_EQ(Get(), "2");
  // No request may go out now, yet the content of de is read from the disk.
  cloud->state = qon::sFalse;
  ChangeLocale(u"de");
  EXPECT_EQ(Get(), "3");
  cloud->state = qon::sOk;
  network->onPaid(true);
  core.environment->Set(u"Localization", u"en");
  // Refused, but kept for later because the network is a paid one. The service takes up the new
  // locale all the same.
  EXPECT_EQ(service->Poke(PokeReason::kLocaleChanged), qon::sFalse);
  EXPECT_EQ(Get(), "2");
  // Nothing was downloaded for fr, so the default item is given.
  ChangeLocale(u"fr");
  EXPECT_EQ(Get(), "1 (default)");

  // The server may be asked before anybody tells of the change.
  core.environment->Set(u"Localization", u"de");
  // The request kept since the Poke above goes out now. It lists item 3 and uses the folder of de
  // though no signal told of that locale, so the locale is looked up when the update starts.
  network->onPaid(false);
  EXPECT_THAT(Take(), ElementsAre("Start 3"));
  EXPECT_EQ(updates.last->settings.folders.Locale(), (ContentLocale{"de", ""}));
  updates.Finish(qon::eNotReady);
  EXPECT_EQ(Get(), "3");
}

TEST_F(IpmServiceTest, WatchesTheContentOfTheLocaleThatTheProductHas) {
  files.Write(u"C:\\Data\\ipm\\default\\a\\meta.xml",
              {VersionFor({.Localization = u"en"}, "1"), VersionFor({.Localization = u"de"}, "2")});
  const ContentLocale english{"en", ""};
  const auto reader = qon::MakeObject<Subscriber>(core.calls);
  // This subscriber names no locale and moves on to de, where item 2 fits. The reader below names
  // en and stays with item 1.
  service->SubscribeToContentUpdates(VerCheck::serid, nullptr, subscriber.Get());
  service->SubscribeToContentUpdates(VerCheck::serid, &english, reader.Get());
  core.environment->Set(u"Localization", u"de");
  service->Poke(PokeReason::kLocaleChanged);
  // A failed update ends with a check as well, so the change of language is told without an answer
  // from the server.
  updates.Finish(qon::eNotReady);
  EXPECT_THAT(Take(), UnorderedElementsAre("Start ", "updated 2", "updated 1"));
}

TEST_F(IpmServiceTest, AnswersInTheLocaleThatTheProductHasThen) {
  WriteCustom(u"en", "1");
  files.Write(u"C:\\Data\\ipm\\custom\\de\\2\\meta.xml",
              {VersionFor({.Localization = u"de"}, "2")});
  const auto reader = qon::MakeObject<Reader>(core.calls);
  service->Poke(PokeReason::kScheduled);
  // An update is running, so the callback is not called yet.
  EXPECT_EQ(service->GetContentAsync(VerCheck::serid, nullptr, reader.Get()), qon::sOk);
  ChangeLocale(u"de");
  // The answer comes at the end of the update even though it failed, and in de: item 2, not item
  // 1, which was there when the question was put.
  updates.Finish(qon::eNotReady);
  EXPECT_THAT(Take(), ElementsAre("Start 1", "ready 2"));
}

// A withdrawal has consequences: the product lets go of the new version that it has downloaded.
TEST_F(IpmServiceTest, TellsOfAWithdrawalOnceTheServerHasAnsweredForTheLocale) {
  const auto subscribe = [this] {
    service->SubscribeToContentUpdates(VerCheck::serid, nullptr, subscriber.Get());
    service->SubscribeToContentArrayUpdates(VerCheck::serid, nullptr, subscriber.Get());
  };
  WriteCustom(u"en", "1");
  service->Poke(PokeReason::kScheduled);
  updates.Finish(qon::sOk);
  subscribe();
  Take();
  // The array is told of 0 at once, but the single subscriber hears nothing: the last success was
  // for en, so having no content in fr does not prove a withdrawal.
  ChangeLocale(u"fr");
  EXPECT_EQ(service->IsContentUpToDate(), qon::sFalse);
  service->CheckContentUpdates();
  EXPECT_THAT(Take(), ElementsAre("updated array 0"));
  // Under the same id it is in the first language again.
  ChangeLocale(u"en");
  // No new request was needed: the stored locale is en, and so is that of the product again.
  EXPECT_EQ(service->IsContentUpToDate(), qon::sOk);
  service->CheckContentUpdates();
  EXPECT_THAT(Take(), ElementsAre("updated 1", "updated array 1"));

  // An answer for the old language says nothing of the new one.
  service->Poke(PokeReason::kScheduled);
  ChangeLocale(u"fr");
  // The success counts for en, the locale in which the update began. For fr nothing is settled, so
  // only the array is told.
  updates.Finish(qon::sOk);
  EXPECT_EQ(service->IsContentUpToDate(), qon::sFalse);
  service->Poke(PokeReason::kLocaleChanged);
  // A failure settles nothing either. Only the success that follows brings "updated -".
  updates.Finish(qon::eNotReady);
  EXPECT_THAT(Take(), ElementsAre("Start 1", "updated array 0", "Start "));
  service->Poke(PokeReason::kScheduled);
  updates.Finish(qon::sOk);
  EXPECT_THAT(Take(), ElementsAre("Start ", "updated -", "updated array 0"));

  // The language may change while the product is off.
  core.environment->Set(u"Localization", u"de");
  // The new service finds a success stored for fr while the product is in de. Its subscribers
  // begin with no content, so the first check has no change to tell, and the withdrawal waits for
  // an answer in de.
  Restart();
  subscribe();
  service->CheckContentUpdates();
  EXPECT_EQ(service->IsContentUpToDate(), qon::sFalse);
  EXPECT_THAT(Take(), IsEmpty());
  service->Poke(PokeReason::kScheduled);
  updates.Finish(qon::sOk);
  EXPECT_THAT(Take(), ElementsAre("Start ", "updated -"));

  service->Poke(PokeReason::kScheduled);
  // OnStop clears the trackers only after the update's Stop returns, so the subscribers are still
  // there during this check. Only the stopped content store keeps them from being told.
  updates.onStop = [this] { service->CheckContentUpdates(); };
  // Drops the "Start " of the update above, so that what follows shows the stop alone.
  Take();
  core.Signals().OnStop();
  EXPECT_THAT(Take(), ElementsAre("Stop"));
}

TEST_F(IpmServiceTest, WaitsForANetworkThatItMayUse) {
  cloud->state = qon::sFalse;
  EXPECT_EQ(service->Poke(PokeReason::kScheduled), qon::sFalse);
  cloud->state = qon::eNotReady;
  // An error from the switch reaches the caller as it is, so it can be told from a plain refusal.
  EXPECT_EQ(service->Poke(PokeReason::kScheduled), qon::eNotReady);
  cloud->state = qon::sOk;
  // The refusals above left nothing waiting, so the return of the network starts no update. Only
  // what a paid network has held up is kept.
  network->onPaid(true);
  network->onPaid(false);
  EXPECT_THAT(Take(), IsEmpty());
  network->onPaid(true);
  EXPECT_EQ(service->Poke(PokeReason::kScheduled), qon::sFalse);
  EXPECT_EQ(service->Poke(PokeReason::kContentRequested), qon::sFalse);
  EXPECT_THAT(Take(), IsEmpty());
  // Two pokes were held up and two notices of a free network follow, yet there is one Start.
  network->onPaid(false);
  network->onPaid(false);
  EXPECT_THAT(Take(), ElementsAre("Start "));
}

// Also when he leaves while an update waits for its turn.
TEST_F(IpmServiceTest, SendsNothingForWhoHasNotAgreed) {
  agreement->isAccepted = false;
  EXPECT_EQ(service->Poke(PokeReason::kFirstStart), qon::sFalse);
  // With nobody to ask about the agreement the answer is the same as when it is not accepted.
  core.Remove<IEula>();
  EXPECT_EQ(service->Poke(PokeReason::kScheduled), qon::sFalse);
  core.Register<IEula>(agreement);
  agreement->isAccepted = true;

  network->onPaid(true);
  service->Poke(PokeReason::kScheduled);
  // Permission goes while the request waits for the network. It is asked for again when the
  // network returns, so nothing is sent.
  cloud->state = qon::sFalse;
  network->onPaid(false);
  EXPECT_THAT(Take(), IsEmpty());

  cloud->state = qon::sOk;
  service->Subscribe(sink.Get());
  service->Poke(PokeReason::kScheduled);
  // Asks for another run after the current one. The switch is off by the time the first run ends,
  // so no second "Start" follows, but the sink still gets its "synchronized 0".
  service->Poke(PokeReason::kScheduled);
  EXPECT_EQ(updates.Observer().CheckNotStopped(), qon::sOk);
  cloud->state = qon::sFalse;
  EXPECT_EQ(updates.Observer().CheckNotStopped(), qon::eCancelled);
  updates.Finish(qon::sOk);
  EXPECT_THAT(Take(), ElementsAre("started", "Start ", "synchronized 0"));
  service->Unsubscribe(sink.Get());
}

TEST_F(IpmServiceTest, TellsSomeOfEveryCheck) {
  EXPECT_EQ(service->SubscribeToContentUpdates(0, nullptr, nullptr), qon::eInvalidArgument);
  EXPECT_EQ(service->SubscribeToContentUpdates(0, nullptr, subscriber.Get()), qon::sOk);
  EXPECT_EQ(service->SubscribeToContentUpdates(0, nullptr, subscriber.Get()), qon::eAlreadyDone);
  // Nothing changes between the two checks, and still each one brings a call with empty content.
  service->CheckContentUpdates();
  service->CheckContentUpdates();
  EXPECT_THAT(Take(), ElementsAre("updated -", "updated -"));
  // The subscriber is in neither tracker, so this sOk comes from m_everyCheck.
  EXPECT_EQ(service->UnsubscribeFromContentUpdates(subscriber.Get()), qon::sOk);
  service->CheckContentUpdates();
  EXPECT_THAT(Take(), IsEmpty());
}

TEST_F(IpmServiceTest, TellsOfDatedContentInTime) {
  // It is 2015-03-07 09:05:02.
  files.Write(u"C:\\Data\\ipm\\default\\a\\meta.xml",
              {VersionFor({.ViewDates = u"2015-03-07T11:00:00Z-"}, "1"),
               VersionFor({.ViewDates = u"2015-03-07T10:00:00Z-"}, "2"),
               VersionFor({.ViewDates = u"2015-03-07T12:00:00Z-"}, "3")});
  // Makes the service the scheduler of its own news checks; the handler below turns each scheduled
  // event into a check.
  core.Register<INewsCheckScheduler>(service);
  core.Signals().OnScheduledEvent.Connect(
      [this](std::uint32_t) { service->CheckContentUpdates(); });
  service->SubscribeToContentArrayUpdates(VerCheck::serid, nullptr, subscriber.Get());
  Take();
  for (int i = 1; i <= 3; ++i) {
    // One hour in milliseconds. The clock goes to 10:05:02, 11:05:02 and 12:05:02, past the start
    // of items 2, 1 and 3 in turn, so the arrays have 1, 2 and 3 items.
    clock.Advance(3600'000);
    const auto calls = Take();
    // Each size must be told exactly once, even if more than one check falls within the hour.
    EXPECT_EQ(std::count(calls.begin(), calls.end(), "updated array " + std::to_string(i)), 1) << i;
  }
  EXPECT_LT(service->ScheduleNewsCheck(0), 0);
  // Undoes the registration above before the fixture lets go of the service.
  core.Remove<INewsCheckScheduler>();
}

TEST_F(IpmServiceTest, EndsWithTheProduct) {
  WriteDefault("1");
  Get();
  // Gives the service somebody who would hear of any check, so that silence after the stop means
  // something.
  service->SubscribeToContentUpdates(0, nullptr, subscriber.Get());
  service->Poke(PokeReason::kScheduled);
  EXPECT_EQ(updates.Observer().CheckNotStopped(), qon::sOk);
  Take();
  core.Signals().OnStop();
  EXPECT_THAT(Take(), ElementsAre("Stop"));
  EXPECT_EQ(updates.Observer().CheckNotStopped(), qon::eCancelled);
  EXPECT_EQ(Get(), "-");
  // OnStop has already removed the subscriber, which is no mistake of the caller: sFalse and not
  // eNotFound.
  EXPECT_EQ(service->UnsubscribeFromContentUpdates(subscriber.Get()), qon::sFalse);
  EXPECT_EQ(service->SubscribeToContentUpdates(0, nullptr, subscriber.Get()), qon::sFalse);
  // The null callback is noticed before the stop, hence an error and not sFalse.
  EXPECT_EQ(service->GetContentAsync(1, nullptr, nullptr), qon::eInvalidArgument);
  // An update may still report its end after the stop. Nothing is loaded again and nobody is told.
  updates.Finish(qon::sOk);
  EXPECT_EQ(Get(), "-");
  EXPECT_THAT(Take(), IsEmpty());
}

using IpmServiceThreads = IpmServiceTest;

TEST_F(IpmServiceThreads, GivesContentWhileItIsUpdated) {
  WriteDefault("1");
  WriteCustom(u"en", "2");
  // Declared before the threads so that it outlives them: each jthread joins when the vector is
  // destroyed, which is after the flag has been set at the end.
  std::atomic<bool> isDone{false};
  std::vector<std::jthread> readers;
  for (int i = 0; i < 3; ++i) {
    readers.emplace_back([&] {
      while (!isDone) {
        std::vector<qon::anyptr_t> items;
        service->GetContentArray(VerCheck::serid, nullptr, items);
        // A reader must see a whole state at each moment, item 2 and then the default one, even
        // while an update brings a reload.
        ASSERT_EQ(items.size(), 2u);
        ASSERT_EQ(items[0].As<VerCheck>()->contentId, "2");
      }
    });
  }
  // With a subscriber in place, the check after each update has an array to compare while the
  // readers are at work.
  service->SubscribeToContentArrayUpdates(VerCheck::serid, nullptr, subscriber.Get());
  for (int i = 0; i < 20; ++i) {
    service->Poke(PokeReason::kScheduled);
    updates.Finish(qon::sOk);
  }
  isDone = true;
}

}  // namespace
}  // namespace bl::ipm
