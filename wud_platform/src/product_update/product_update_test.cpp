/*
 * Drives the product update logic from the offer of a new version to the end of its installation,
 * with fakes for the host's services and a stopped clock that the tests move on. A test starts the
 * product, pushes it along with offers, commands, signals and time, and then compares the stored
 * state, the shared call log, the balloons and the statistics. Stored data, schedules and registry
 * results belong to the fixture and outlive a restart of the product. The logic works in tasks, so
 * a test either waits until they have ended or, while a download or an installation is held, polls
 * the stored state.
 */
#include "wud_platform/src/product_update/product_update.h"
#include "platform/testing/machine.h"

#include <gmock/gmock.h>

#include <chrono>
#include <semaphore>
#include <thread>

#include "platform/qon/curl_client.h"
#include "platform/tessel/task_names.h"
#include "platform/testing/clock.h"
#include "platform/testing/http_server.h"
#include "platform/testing/power_status.h"
#include "platform/testing/statistics_send_policy.h"
#include "platform/testing/statistics_transport.h"
#include "platform/testing/web.h"
#include "platform/windows/child_process.h"
#include "platform/windows/last_error.h"
#include "platform/windows/registry.h"
#include "qon/filesystem.h"
#include "wud_platform/bl/interfaces/nyq_info.h"
#include "wud_platform/bl/interfaces/param_resolver.h"
#include "wud_platform/bl/interfaces/product_state_items.h"
#include "wud_platform/bl/product_sync_data.h"
#include "wud_platform/bl/thread_pool.h"
#include "wud_platform/src/bl_lib/logic/host/scheduler.h"
#include "wud_platform/src/bl_lib/logic/settings/persistent_storage.h"
#include "wud_platform/src/bl_lib/testing/fake_balloon_queue.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"
#include "wud_platform/src/product_update/testing/setup_server.h"
#include "wud_platform/src/product_update/testing/slow_files.h"

namespace bl::product_update {
namespace {

using qon::result_t;
using ::testing::Contains;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::Not;
using ::testing::SizeIs;

// Both are in milliseconds, the unit of clock.Advance: a day is 86,400,000. SetTime takes file
// times in units of 100 ns, so a value derived from these is multiplied by 10,000 there.
constexpr std::uint64_t kMinute = 60'000, kDay = 24 * 60 * kMinute;

// Holds a single offer and gives it out for whatever id and locale is asked. Having no offer is
// reported as sFalse and not as an error, which the logic takes for a withdrawal.
struct Content final : qon::Object<ipm::IContentService> {
  result_t GetContent(qon::SerialId, const ipm::ContentLocale*, qon::anyptr_t& content,
                      bool*) override {
    std::scoped_lock lock(m_lock);
    return m_offer ? (content = m_offer, qon::sOk) : qon::sFalse;
  }
  result_t IsContentUpToDate() override { return isUpToDate ? qon::sOk : qon::sFalse; }
  result_t SubscribeToContentUpdates(qon::SerialId, const ipm::ContentLocale*,
                                     ipm::IContentUpdatesSubscriber* sink) override {
    // The pointer holds no reference and a later subscriber replaces the earlier one. Announce
    // calls through it without a check, so the product must have been started before.
    return subscriber = sink, qon::sOk;
  }
  result_t UnsubscribeFromContentUpdates(ipm::IContentUpdatesSubscriber*) override {
    return subscriber = nullptr, qon::sOk;
  }
  // Changes what GetContent answers without telling the subscriber. Tests use that alone to have
  // an offer vanish unnoticed. The stored value is returned so that Announce can hand on the very
  // same content.
  qon::anyptr_t Set(const std::optional<ipm::VerCheck>& offer) {
    std::scoped_lock lock(m_lock);
    return m_offer = offer ? qon::anyptr_t(*offer) : qon::anyptr_t();
  }
  std::atomic<bool> isUpToDate = true;
  ipm::IContentUpdatesSubscriber* subscriber = nullptr;

 private:
  std::mutex m_lock;  // guards the next, for which the product's tasks ask
  qon::anyptr_t m_offer;
};

struct Build final : qon::Object<ICustomBuildInfo> {
  result_t GetApplicationId(std::uint32_t& id) override { return id = 4242, qon::sOk; }
};
struct Networking final : qon::Object<ICostAwareNetworking> {
  Connection SubscribePaidConnection(std::function<void(bool)> handler) override {
    return changed.Connect(std::move(handler));
  }
  // Tests fire this themselves: true stands for a connection that costs money, which keeps a
  // download from starting and breaks off one that runs.
  Signal<void(bool)> changed;
};
struct SilentMode final : qon::Object<IBalloonSilentMode> {
  bool IsSilent() override { return isSilent; }
  Connection ConnectModeOffHandler(std::function<void()> handler) override {
    return off.Connect(std::move(handler));
  }
  // Independent of the signal below: firing "off" leaves this flag as it is. The logic has to act
  // on the signal itself, as KeepsQuietWhileBalloonsAreSilent expects while this is still true.
  bool isSilent = false;
  Signal<void()> off;
};
struct MachineId final : qon::Object<IMachineIdService> {
  result_t GetMachineId(std::u16string& id, bool) override { return id = u"{machine}", qon::sOk; }
};
struct InstalledAgreements final : qon::Object<IAgreementFiles> {
  result_t GetAgreementFiles(std::vector<AgreementInfo>& list) override { return Add(eula, list); }
  result_t GetSecondAgreementFiles(std::vector<AgreementInfo>& list) override {
    return Add(nyq, list);
  }
  // Appends to what the caller's list holds already, and judges by the whole list whether there is
  // an agreement. An empty fake with an empty list gives eNotFound, as on a machine without
  // agreement files.
  static result_t Add(const std::vector<AgreementInfo>& files, std::vector<AgreementInfo>& list) {
    list.insert(list.end(), files.begin(), files.end());
    return list.empty() ? qon::eNotFound : qon::sOk;
  }
  std::vector<AgreementInfo> eula, nyq;
};
// One object plays several host services, so that their calls land in one log in the order in
// which they come. Holding patches is kept as a flag instead, since tests ask whether they are
// held now and not how often that was requested.
struct Machinery final : qon::Object<IUpdatePatchesSwitch, IPatchInstaller,
                                     IForceUpdateSettingsExporter, ISelfProtectedProcesses> {
  explicit Machinery(std::shared_ptr<fake::CallLog> log) : calls(std::move(log)) {}
  result_t EnableAp(bool on) override { return calls->Add("EnableAp", on), qon::sOk; }
  result_t HoldPatches(bool hold) override { return arePatchesHeld = hold, qon::sOk; }
  bool IsInstalling() override { return isPatching; }
  result_t RequestExport() override { return calls->Add("RequestExport"), qon::sOk; }
  result_t Pause() override { return calls->Add("Pause"), qon::sOk; }
  result_t Resume() override { return calls->Add("Resume"), qon::sOk; }
  const std::shared_ptr<fake::CallLog> calls;
  // Atomic because the product's tasks use them while a test sets or reads them.
  std::atomic<bool> arePatchesHeld{false}, isPatching{false};
};
struct Loc final : qon::Object<IBlLoc> {
  // Has two parts on purpose: the statistics must report "de" as the localization and "custom1" as
  // its customization, and agreements are chosen for "de".
  result_t GetLocalization(std::string& name) override { return name = "de-custom1", qon::sOk; }
};
struct Reboots final : qon::Object<IRebootManager> {
  bool IsServiceRestartScheduled() override { return isScheduled; }
  std::atomic<bool> isScheduled{false};
};
struct Member final : qon::Object<INyqMembershipCheck> {
  result_t CheckMembership() override { return isMember ? qon::sOk : qon::sFalse; }
  std::atomic<bool> isMember{true};
};

// Writes notifications as "Gui 1" and block reasons as "Block 1" or "Block 0". The fixture's own
// one shares the log of the other fakes. A test that wants to see just what one subscriber is told
// gives it a log of its own.
struct Gui final : qon::Object<IProductUpdateEvents, IProductUpdateBlockEvents> {
  explicit Gui(std::shared_ptr<fake::CallLog> log) : calls(std::move(log)) {}
  result_t OnNotification(std::uint32_t id) override { return calls->Add("Gui", id), qon::sOk; }
  result_t OnBlockReasonChanged(std::uint32_t reason) override {
    return calls->Add("Block", reason), qon::sOk;
  }
  const std::shared_ptr<fake::CallLog> calls;
};

struct Participation final
    : qon::Object<EventsSubscriptionImpl<INyqParticipationEventsSubscription>> {
  void Change(bool isParticipant) {
    NotifySinks(&INyqParticipationEvents::OnParticipationChanged, isParticipant);
  }
};

// Keeps the fakes for the length of a test while the product itself is made and released as often
// as the test restarts it. Every start makes a new storage object too, so what a test finds after
// a restart has really been stored.
class ProductUpdateThreads : public ::testing::Test {
 protected:
  ProductUpdateThreads() {
    core.environment->Set(u"ProductVersion", u"16.0.0.100");
    core.environment->Set(u"PCID", u"{03000000-0000-0000-0000-000000000000}");
    core.environment->Set(u"WodkID", u"77");
    core.Provide<IScheduler>(schedules);
    core.Register<ISelfProtectedProcesses>(machinery);
    core.Register<INyqMembershipCheck>(member);
    core.Get<fake::StatisticsSendPolicy>().GiveConsent();
    drives.SetFreeSpace(10'000'000'000);
  }
  // Ends the product's tasks before the fakes that they use are destroyed. It does nothing when a
  // test has stopped the product itself.
  ~ProductUpdateThreads() override { StopProduct(); }

  // A start of the product, with a user interface.
  void StartProduct(StartKind kind = StartKind::kOrdinary) {
    LoadProduct(kind);
    ShowUserInterface(kind);
  }
  // The logic alone, before anybody has logged on. Tests call this apart from ShowUserInterface to
  // let time pass or to look at the state in between. The start kind is set first, so it is in
  // place when the objects are made.
  void LoadProduct(StartKind kind) {
    core.lifeCycle->startKind = kind;
    storage = MakeLogic<PersistentStorage>(core.Environment());
    update = MakeLogic<ProductUpdate>(core.Environment(), content, storage, build, networking,
                                      balloons, silentMode, machineId, agreements, machinery,
                                      machinery, machinery, machinery, localization, reboots);
    // Read once for each start, so a test must set the flag before it starts the product.
    if (!isAutoInstallAllowed) update->DisableAutoInstall();
  }
  // Sends the signals of a start in the order that the logic expects: post-install after a setup,
  // then the startup, then the subscriptions, and the delayed startup last. Work that must wait
  // for a user interface begins with that last signal.
  void ShowUserInterface(StartKind kind) {
    if (kind == StartKind::kFirstSinceInstall) {
      core.Signals().OnPostInstall(PostInstallReason::kUpgrade);
    }
    core.Signals().OnStartup(kind != StartKind::kOrdinary);
    // Gui implements both event interfaces, and the cast chooses which overload of Subscribe is
    // meant. Both subscriptions are needed: one brings the notifications, the other the block
    // reasons.
    EXPECT_EQ(update->Subscribe(static_cast<IProductUpdateEvents*>(gui.Get())), qon::sOk);
    EXPECT_EQ(update->Subscribe(static_cast<IProductUpdateBlockEvents*>(gui.Get())), qon::sOk);
    core.Signals().OnStartupDelayed();
    core.WaitForTasks();
  }
  // The tasks are awaited between the stop signal and the release, since they may still use the
  // logic. The storage stays, so StoredState works on a stopped product. A second call returns at
  // once.
  void StopProduct() {
    if (!update) return;
    core.Signals().OnStop();
    core.WaitForTasks();
    update = nullptr;
  }
  void RestartProduct(StartKind kind = StartKind::kOrdinary) {
    StopProduct();
    StartProduct(kind);
  }

  // Waits for the tasks first and so gives a settled state. While a download or an installation is
  // held, that wait would last until the test lets it go; use StoredState or Reaches there.
  State GetState() {
    core.WaitForTasks();
    return StoredState();
  }
  // Reads the stored value by its name and not the logic's memory, and so sees what the next start
  // would find. Nothing stored reads as 0. The number is cast without a check, so a state outside
  // the enumeration comes back as it is.
  State StoredState() {
    return static_cast<State>(GetPersistentValue<std::uint32_t>(
        OpenPersistentValue<std::uint32_t>(storage, "ProductUpdate", "State", 0)));
  }
  // As an earlier run of the product has left it, with the offer "a".
  void StoreState(State state) {
    storage = MakeLogic<PersistentStorage>(core.Environment());
    UpdateRecord record(core.Locator(), storage);
    record.state.Set(static_cast<std::uint32_t>(state));
    record.contentId.Set(u"a");
    record.remindInDays.Set(2);
    content->Set(Offer("a"));
  }
  // From the start of an installation on, a task waits for its drivers.
  bool Reaches(State state) {
    const auto end = std::chrono::steady_clock::now() + std::chrono::minutes(1);
    while (StoredState() != state && std::chrono::steady_clock::now() < end) {
      std::this_thread::yield();
    }
    return StoredState() == state;
  }
  // Moves the clock in a single step and then lets the tasks end. Where an installation or a held
  // download would begin, tests call clock.Advance and Reaches instead, as this would wait for it.
  State After(std::uint64_t milliseconds) {
    clock.Advance(milliseconds);
    return GetState();
  }
  State Say(ProductUpdateCommand command) {
    EXPECT_EQ(update->HandleGuiCommand(command), qon::sOk);
    return GetState();
  }

  // Matches what other tests rely on: a version above the running one, the address that the setup
  // server serves, two days between reminders, and the value 5 that the statistics report as
  // applicationIdTo.
  static ipm::VerCheck Offer(std::string id, std::u16string version = u"17.0.0.1") {
    ipm::VerCheck offer;
    offer.contentId = std::move(id);
    offer.version = std::move(version);
    offer.distributiveUrl = SetupServer::kUrl;
    offer.statisticsValue = 5;
    offer.remindInDays = 2;
    return offer;
  }
  // Stores the offer before it tells the subscriber, as the logic asks the content service again
  // by itself. It does not wait for the tasks, so it can also be used while an installation is
  // held; Publish cannot.
  void Announce(std::optional<ipm::VerCheck> offer) {
    content->subscriber->OnContentUpdated(content->Set(offer), false);
  }
  State Publish(std::optional<ipm::VerCheck> offer) {
    Announce(std::move(offer));
    return GetState();
  }
  bool IsTold(std::string_view item) {
    return ProductSyncDataAccessor(core.Core(), false).GetData().items.Contains(item);
  }
  // As a setup program leaves it, in the key of those that the user starts or of ours.
  void WriteResult(std::u16string key, std::uint32_t category, bool wasSilent, bool isRetriable) {
    const RegistryLocation location =
        key.empty() ? GetProtectedKeyLocation() : GetUnprotectedKeyLocation(core.Locator());
    windows::RegistryKey values;
    ASSERT_EQ(values.Create(windows::HKEY_LOCAL_MACHINE, location.KeyPath()), 0u);
    values.SetValue(u"ErrorCategory", windows::RegistryValue::Dword(category));
    values.SetValue(u"WasSilent", windows::RegistryValue::Dword(wasSilent));
    values.SetValue(u"IsErrorRetriable", windows::RegistryValue::Dword(isRetriable));
  }
  // Not a mere question: once it is allowed, the updater counts as running until OnTaskFinished
  // and holds up an installation. Restart the product after it if an installation is to follow.
  bool AskForUpdater() {
    tessel::cProfileBase task;
    task.name = tessel::profile::kUpdater;
    return core.Signals().OnTaskStart(task, {}) == qon::sOk;
  }
  // Like the updater, a migration that has been allowed counts as running and delays an
  // installation, though for about a day at most, since nobody reports its end.
  bool AskForMigration() {
    bool allowed = false;
    EXPECT_EQ(update->CanStartMigration(allowed), qon::sOk);
    return allowed;
  }
  // As "type category".
  std::vector<std::string> TakeStatistics() {
    std::vector<std::string> events;
    for (const auto& sent : core.Get<fake::StatisticsTransport>().Take()) {
      const auto event = sent.As<ProductUpdateEvent>();
      events.push_back(std::to_string(event.eventType) + ' ' + std::to_string(event.errorCategory));
    }
    return events;
  }
  // From the offer to the installation that runs.
  void BeginInstallation() {
    server.SetScript("1 result 0\n3 result 0\ninstall hold\n");
    Publish(Offer("a"));
    // No further: a download that has lasted for a day is begun anew.
    tessel::cSimpleSchedule offer;
    ASSERT_EQ(schedules->GetSchedule(kFirstNotification, offer), qon::sOk);
    // The schedule tells when the first notification is due, in units of 100 ns, and dividing by
    // 10,000 gives milliseconds. Due in one day: 864,000,000,000 / 10,000 = 86,400,000. Should
    // that time have passed already, std::max makes the step zero instead of negative.
    const qon::FileTime due = qon::datetime::RebaseTime({offer.firstRunTime});
    clock.Advance((std::max(due, qon::GetCurrentUtcTime()) - qon::GetCurrentUtcTime()) / 10'000);
    ASSERT_TRUE(Reaches(State::WaitSilentInstRes));
  }

  // The order of these members matters: the clock, the machine and the drives come first because
  // the core and the server are built on them, and the logic comes last so that it is destroyed
  // first.
  fake::StoppedClock clock;
  fake::Machine machine;
  fake::DriveRoot drives;
  TestCore core;
  SetupServer server{core, drives};
  // Made once and not with each start, so a schedule that one run has set is still there for the
  // next.
  const qon::objptr_t<Scheduler> schedules = MakeLogic<Scheduler>(core.Environment());
  bool isAutoInstallAllowed = true;
  const qon::objptr_t<Content> content = qon::MakeObject<Content>();
  const qon::objptr_t<Build> build = qon::MakeObject<Build>();
  const qon::objptr_t<Networking> networking = qon::MakeObject<Networking>();
  const qon::objptr_t<FakeBalloonQueue> balloons = qon::MakeObject<FakeBalloonQueue>(core.calls);
  const qon::objptr_t<SilentMode> silentMode = qon::MakeObject<SilentMode>();
  const qon::objptr_t<MachineId> machineId = qon::MakeObject<MachineId>();
  const qon::objptr_t<InstalledAgreements> agreements = qon::MakeObject<InstalledAgreements>();
  const qon::objptr_t<Machinery> machinery = qon::MakeObject<Machinery>(core.calls);
  const qon::objptr_t<Loc> localization = qon::MakeObject<Loc>();
  const qon::objptr_t<Reboots> reboots = qon::MakeObject<Reboots>();
  const qon::objptr_t<Member> member = qon::MakeObject<Member>();
  const qon::objptr_t<Gui> gui = qon::MakeObject<Gui>(core.calls);
  qon::objptr_t<IPersistentStorage> storage;
  qon::objptr_t<ProductUpdate> update;
};

TEST_F(ProductUpdateThreads, OffersAVersionAlsoWhenTheClockWasAheadAtTheFirstStart) {
  // Ten years ahead, 3650 days. Whatever the first start notes down then lies far in the future
  // once the clock is right again, and must not keep a later offer from being taken.
  clock.SetTime(fake::StoppedClock::kDefaultTime + 3650 * kDay * 10'000);
  StartProduct();
  clock.SetTime(fake::StoppedClock::kDefaultTime);
  // A connection that costs money stops the logic at WaitStartDownload, so the test can withdraw
  // the offer there without a download.
  networking->changed(true);
  EXPECT_EQ(Publish(Offer("a")), State::WaitFirstNtfSchedule);
  EXPECT_EQ(After(kDay), State::WaitStartDownload);
  EXPECT_EQ(Publish(std::nullopt), State::WaitForNewVersion);
}

// On some machines it does at each start, until the network sets it.
TEST_F(ProductUpdateThreads, WithdrawsNothingWhileTheClockShowsATimeLongGone) {
  constexpr qon::FileTime kYear2000 = 125'911'584'000'000'000;
  clock.SetTime(kYear2000);
  StartProduct();
  clock.SetTime(fake::StoppedClock::kDefaultTime);
  EXPECT_EQ(Publish(Offer("a")), State::WaitFirstNtfSchedule);
  clock.SetTime(kYear2000);
  EXPECT_EQ(Publish(std::nullopt), State::WaitFirstNtfSchedule) << "it holds for some months";
  RestartProduct();
  EXPECT_EQ(GetState(), State::WaitFirstNtfSchedule);
  // A day after the offer and with a plausible clock again. No Publish follows: within the next
  // minute the logic must look at the content by itself and find the offer gone.
  clock.SetTime(fake::StoppedClock::kDefaultTime + kDay * 10'000);
  networking->changed(true);
  EXPECT_EQ(After(kMinute), State::WaitForNewVersion) << "nobody tells that it is withdrawn now";
}

TEST_F(ProductUpdateThreads, BringsANewVersionToTheUserAndInstallsIt) {
  using Server = fake::HttpServer;
  // Replaces the fake web by a client that really speaks HTTP, so that the broken connection and
  // the request for the rest go through real transfers.
  core.Register(qon::IDefaultHttpClientFactory::iid,
                qon::CreateHttpClientFactory(core.Locator()).Get());
  const std::string& program = server.Program();
  // The first request, without a range, gets 500 bytes and then a broken connection. The next one
  // must ask for a range and gets the remainder. A download that began from nothing would be cut
  // short again and not reach ShowNewVersion.
  const Server site([&](const Server::Request& request) {
    if (!request.headers.contains("range")) {
      return Server::AnswerInPart(200, program.substr(0, 500));
    }
    return Server::Answer(206, program.substr(500));
  });
  drives.Write(u"C:\\old.txt", "old");
  drives.Write(u"C:\\new.txt", "new");
  // The installed text "old" differs from the "new" one that the setup program reports, so the
  // user has to be asked. Without such a difference the logic would go on to install without
  // showing the new version.
  agreements->eula = {{u"de", u"C:\\old.txt", u""}};
  server.SetScript("1 agreement 1 de C:\\new.txt, result 0\n3 result 0\ninstall hold\n");
  StartProduct();
  EXPECT_EQ(GetState(), State::WaitForNewVersion);

  // Not on the first day, and not over a connection that breaks.
  ipm::VerCheck offer = Offer("a");
  offer.distributiveUrl = qon::FromUtf8(site.Url());
  EXPECT_EQ(Publish(offer), State::WaitFirstNtfSchedule);
  // One millisecond short of the day nothing may happen. With that last millisecond the download
  // starts, breaks off and is put back; the second attempt follows three hours later.
  EXPECT_EQ(After(kDay - 1), State::WaitFirstNtfSchedule);
  EXPECT_EQ(After(1), State::WaitReloadDistrSchedule);
  core.calls->Take();
  EXPECT_EQ(After(180 * kMinute), State::ShowNewVersion);
  EXPECT_THAT(core.calls->Take(), Contains("Gui 1"));

  std::vector<AgreementInfo> toAccept;
  EXPECT_EQ(update->GetEulaCollection(toAccept), qon::sOk);
  ASSERT_THAT(toAccept, SizeIs(1));
  EXPECT_EQ(toAccept[0].path, u"C:\\new.txt");

  // Twice, to show that a reminder can be put off again. Each lasts the two days of the offer and
  // leaves its own "3 0" in the statistics below.
  for (int i = 0; i < 2; ++i) {
    EXPECT_EQ(Say(ProductUpdateCommand::kRemindLater), State::WaitRemindLaterSchedule);
    EXPECT_TRUE(IsTold("NewVersionAvailable"));
    EXPECT_EQ(After(2 * kDay), State::ShowNewVersion);
  }

  // A restart goes first.
  reboots->isScheduled = true;
  EXPECT_EQ(Say(ProductUpdateCommand::kUpdateFromNewVersionScreen), State::WaitConflictTasks);
  EXPECT_FALSE(IsTold("NewVersionAvailable"));
  reboots->isScheduled = false;
  RestartProduct(StartKind::kAfterReboot);
  EXPECT_EQ(GetState(), State::WaitStartInstall);
  core.calls->Take();
  // The script holds the setup program, so After would wait here for a task that does not end.
  // Half an hour is what the logic leaves after a reboot before it installs.
  clock.Advance(30 * kMinute);
  ASSERT_TRUE(Reaches(State::WaitSilentInstRes));
  // Written before the program ends, because the logic reads the result as soon as it sees the
  // end. The other way round it could find none and take the installation for failed.
  WriteResult(u"", 0, /*wasSilent=*/true, /*isRetriable=*/false);
  server.EndInstallation();
  EXPECT_TRUE(Reaches(State::Stage1Finished));
  EXPECT_TRUE(IsTold("ProductForceUpdateNeedReboot"));
  StopProduct();
  EXPECT_THAT(core.calls->Take(),
              ::testing::IsSupersetOf({"Block 1", "EnableAp 0", "RequestExport", "Resume",
                                       "Block 0", "ShowBalloon eNtfNewVersionInstallResult"}));
  // In the order of events: the offer, the two postponements, the start of the installation and
  // its success.
  EXPECT_THAT(TakeStatistics(), ElementsAre("1 0", "3 0", "3 0", "2 0", "4 0"));

  // The new version.
  core.environment->Set(u"ProductVersion", u"17.0.0.1");
  StartProduct(StartKind::kFirstSinceInstall);
  EXPECT_EQ(GetState(), State::WaitForNewVersion);
}

TEST_F(ProductUpdateThreads, GoesOnAfterARestartInAnyState) {
  using enum State;
  // What a start makes of each stored state, after an ordinary restart and after a reboot. The two
  // differ where an installation was awaited: a setup program may outlive the service but not a
  // reboot. WaitSilentInstRes stays as it is after the first and becomes Stage1Failed after the
  // second.
  const struct {
    State before, afterRestart, afterReboot;
  } cases[] = {{WaitForNewVersion, WaitForNewVersion, WaitForNewVersion},
               {WaitFirstNtfSchedule, WaitFirstNtfSchedule, WaitFirstNtfSchedule},
               {WaitRemindLaterSchedule, WaitRemindLaterSchedule, WaitRemindLaterSchedule},
               {DownloadDistrSilent, WaitReloadDistrSchedule, WaitReloadDistrSchedule},
               {ShowNewVersion, WaitRemindLaterSchedule, WaitRemindLaterSchedule},
               {WaitSilentInstRes, WaitSilentInstRes, Stage1Failed},
               {Disabled, WaitForNewVersion, WaitForNewVersion},
               {WaitReloadDistrSchedule, WaitReloadDistrSchedule, WaitReloadDistrSchedule},
               {WaitInteractInstRes, WaitInteractInstRes, WaitRemindLaterSchedule},
               {Stage1Finished, Stage1Finished, Stage1Failed},
               {Stage1Failed, Stage1Failed, Stage1Failed},
               {WaitConflictTasks, WaitStartInstall, WaitStartInstall},
               {WaitStartInstall, WaitStartInstall, WaitStartInstall},
               {WaitStartDownload, WaitReloadDistrSchedule, WaitReloadDistrSchedule},
               {Stopped, WaitForNewVersion, WaitForNewVersion},
               {State{99}, WaitForNewVersion, WaitForNewVersion}};
  for (const auto& c : cases) {
    for (const StartKind kind : {StartKind::kOrdinary, StartKind::kAfterReboot}) {
      StoreState(c.before);
      // A state that leads nowhere takes the offer anew, as does one that knows of none.
      const bool isLost = c.before >= Stopped || c.before == WaitForNewVersion;
      StartProduct(kind);
      EXPECT_EQ(GetState(), isLost                         ? WaitFirstNtfSchedule
                            : kind == StartKind::kOrdinary ? c.afterRestart
                                                           : c.afterReboot)
          << qon::NameOf(c.before) << ' ' << static_cast<int>(kind);
      // Whatever waits, waits for something that comes.
      if (GetState() == WaitStartInstall && kind == StartKind::kAfterReboot) {
        // A scheduled restart is a conflict, so the logic stops at WaitConflictTasks when its half
        // hour is over. That shows that the timer runs, without an installation.
        reboots->isScheduled = true;
        EXPECT_EQ(After(30 * kMinute), WaitConflictTasks);
        reboots->isScheduled = false;
      }
      StopProduct();
      // A stopped logic must leave its last working state in the storage. Were Stopped stored, the
      // next start would lose its place and take the offer anew.
      EXPECT_NE(StoredState(), Stopped);
    }
  }
}

TEST_F(ProductUpdateThreads, TellsAUserInterfaceThatComesLaterWhereThingsStand) {
  // The argument is a null pointer that is not used; just its type counts, and it selects the
  // overload of Subscribe. The new Gui has its own log, so the result holds what this late
  // subscriber was told and nothing else.
  const auto seenBy = [this](auto* subscribeAs) {
    const auto late = qon::MakeObject<Gui>(std::make_shared<fake::CallLog>());
    EXPECT_EQ(update->Subscribe(static_cast<decltype(subscribeAs)>(late.Get())), qon::sOk);
    core.WaitForTasks();
    return late->calls->Take();
  };
  StoreState(State::WaitSilentInstRes);
  StartProduct();
  EXPECT_THAT(seenBy(static_cast<IProductUpdateBlockEvents*>(nullptr)), ElementsAre("Block 1"));
  StopProduct();

  StoreState(State::WaitRemindLaterSchedule);
  StartProduct();
  EXPECT_EQ(After(2 * kDay), State::ShowNewVersion);
  EXPECT_THAT(seenBy(static_cast<IProductUpdateEvents*>(nullptr)), ElementsAre("Gui 1"));
}

TEST_F(ProductUpdateThreads, JoinsTheNetworkOnlyByTheUsersLastWord) {
  const auto participation = qon::MakeObject<Participation>();
  core.Register<INyqParticipationEventsSubscription>(participation);
  StoreState(State::WaitRemindLaterSchedule);
  StartProduct();
  // Made after the start, because each start replaces the storage that a record is bound to.
  const UpdateRecord record(core.Locator(), storage);
  record.isNyqAccepted.Set(true);
  EXPECT_EQ(After(2 * kDay), State::ShowNewVersion);
  EXPECT_FALSE(record.isNyqAccepted.Get()) << "he has put the question off";

  record.isNyqAccepted.Set(true);
  participation->Change(false);
  EXPECT_FALSE(record.isNyqAccepted.Get());
}

TEST_F(ProductUpdateThreads, GivesTheNewVersionToWhoeverWantsIt) {
  using enum ProductUpdateCommand;
  reboots->isScheduled = true;
  // The first answer decides where it starts an installation, and a later "remind me" does not
  // take that back. A postponement, on the other hand, can still be followed by an update. The
  // scheduled restart keeps the silent installation waiting, so the state can be compared.
  const struct {
    std::vector<ProductUpdateCommand> said;
    State state;
  } cases[] = {{{kRemindLater, kUpdateFromNewVersionScreen}, State::WaitConflictTasks},
               {{kUpdateFromNewVersionScreen, kRemindLater}, State::WaitConflictTasks},
               {{kRemindLater, kUpdateFromProblemList}, State::WaitInteractInstRes},
               {{kUpdateFromProblemList}, State::WaitInteractInstRes}};
  for (const auto& c : cases) {
    StoreState(State::WaitRemindLaterSchedule);
    StartProduct();
    EXPECT_EQ(After(2 * kDay), State::ShowNewVersion);
    const UpdateRecord record(core.Locator(), storage);
    record.isNyqAccepted.Set(true);
    for (const ProductUpdateCommand command : c.said) Say(command);
    EXPECT_EQ(GetState(), c.state);
    // Only an answer that begins with a postponement clears the consent. In the second case the
    // reminder comes after the update has been chosen, and the consent stays.
    EXPECT_EQ(record.isNyqAccepted.Get(), c.said[0] != kRemindLater);
    StopProduct();
  }
}

TEST_F(ProductUpdateThreads, KeepsAnOfferThatIsPostponedWhileTheProductStops) {
  StoreState(State::WaitRemindLaterSchedule);
  StartProduct();
  EXPECT_EQ(After(2 * kDay), State::ShowNewVersion);
  // While the product stops, missing content says nothing about the offer. The offer is gone here
  // without a notice, and still the answer must lead to a reminder and not to WaitForNewVersion.
  core.lifeCycle->isStopping = true;
  content->Set({});
  EXPECT_EQ(Say(ProductUpdateCommand::kRemindLater), State::WaitRemindLaterSchedule);
  core.lifeCycle->isStopping = false;
}

// It may only be missing in the product's new language until the server has been asked.
TEST_F(ProductUpdateThreads, KeepsAnOfferWhileContentIsNotUpToDate) {
  for (const bool isUpToDate : {false, true}) {
    StoreState(State::WaitRemindLaterSchedule);
    content->Set({});
    // Set before the start, as the start itself looks at the content. With false the missing offer
    // is kept for later; with true the same absence counts as a withdrawal.
    content->isUpToDate = isUpToDate;
    StartProduct();
    EXPECT_EQ(GetState(), isUpToDate ? State::WaitForNewVersion : State::WaitRemindLaterSchedule);
    StopProduct();
  }
}

TEST_F(ProductUpdateThreads, AsksForARestartOnceTheInstallationIsKnownToHaveSucceeded) {
  StoreState(State::WaitSilentInstRes);
  // The result was written before the reboot while the stored state still awaits it. The start
  // must read it first: without a result the same state becomes Stage1Failed after a reboot.
  WriteResult(u"", 0, /*wasSilent=*/true, /*isRetriable=*/false);
  StartProduct(StartKind::kAfterReboot);
  EXPECT_EQ(GetState(), State::Stage1Finished);
  EXPECT_TRUE(IsTold("ProductForceUpdateNeedReboot"));
  EXPECT_FALSE(IsTold("NewVersionAvailable"));
}

TEST_F(ProductUpdateThreads, NoInstallationOutlivesARebootOrTheOldVersion) {
  // With automatic installation allowed, a lost interactive installation returns to the reminder.
  // Without it, the same case ends in Stage1Failed, as expected below.
  isAutoInstallAllowed = false;
  StoreState(State::WaitInteractInstRes);
  StartProduct();
  EXPECT_FALSE(AskForUpdater());
  RestartProduct(StartKind::kAfterReboot);
  EXPECT_TRUE(AskForUpdater());
  EXPECT_EQ(GetState(), State::Stage1Failed);
  StopProduct();

  // Equal to the version offered, so the installation has evidently succeeded whatever state was
  // stored. Updates must be enabled again, as the old version has switched them off and cannot do
  // so any more.
  core.environment->Set(u"ProductVersion", u"17.0.0.1");
  for (const State state :
       {State::WaitSilentInstRes, State::WaitInteractInstRes, State::Stage1Finished}) {
    StoreState(state);
    core.calls->Take();
    StartProduct(StartKind::kFirstSinceInstall);
    EXPECT_EQ(GetState(), State::WaitForNewVersion) << qon::NameOf(state);
    EXPECT_TRUE(AskForUpdater() && AskForMigration());
    EXPECT_THAT(core.calls->Take(), Contains("EnableAp 1"));
    StopProduct();
  }
}

// Its first start was cut off, or the user has installed it himself.
TEST_F(ProductUpdateThreads, OffersNoVersionThatRunsAlready) {
  for (const State state : {State::Stage1Finished, State::Stage1Failed, State::WaitStartInstall}) {
    for (const StartKind kind : {StartKind::kOrdinary, StartKind::kAfterReboot}) {
      StoreState(state);
      UpdateRecord record(core.Locator(), storage);
      // The same as the running version. Such a record must be dropped on the start, even if it
      // says that a new version is available and the content has nothing to withdraw.
      record.newVersion.Set(u"16.0.0.100");
      record.isNewVersionAvailable.Set(true);
      content->Set({});
      StartProduct(kind);
      EXPECT_EQ(GetState(), State::WaitForNewVersion) << qon::NameOf(state);
      EXPECT_FALSE(IsTold("NewVersionAvailable") || IsTold("ProductForceUpdateNeedReboot"));
      StopProduct();
    }
  }
}

// The service was restarted during an installation, or the user has not let the program run: nobody
// tells of its end.
TEST_F(ProductUpdateThreads, LooksForAResultThatNobodyBrings) {
  using enum State;
  // The logic looks for a result every few minutes and gives up after an hour. The first 55
  // minutes change nothing; then a result is found, or the lack of one counts as a failure. An
  // interactive failure goes back to the reminder, a silent one to Stage1Failed.
  const struct {
    State before;
    const char16_t* key;
    std::optional<std::uint32_t> category;
    State after;
  } cases[] = {{WaitSilentInstRes, u"", 0, Stage1Finished},
               {WaitSilentInstRes, u"", 4, Stage1Failed},
               {WaitSilentInstRes, u"", {}, Stage1Failed},
               {WaitInteractInstRes, u"user", 0, Stage1Finished},
               {WaitInteractInstRes, u"user", 4, WaitRemindLaterSchedule},
               {WaitInteractInstRes, u"user", {}, WaitRemindLaterSchedule}};
  for (const auto& c : cases) {
    SCOPED_TRACE(qon::NameOf(c.before));
    StoreState(c.before);
    StartProduct();
    EXPECT_EQ(After(55 * kMinute), c.before);
    EXPECT_FALSE(AskForUpdater());
    if (c.category) WriteResult(c.key, *c.category, /*wasSilent=*/false, /*isRetriable=*/false);
    EXPECT_EQ(After(5 * kMinute), c.after);
    EXPECT_TRUE(AskForUpdater());
    EXPECT_EQ(IsTold("ProductForceUpdateNeedReboot"), c.after == Stage1Finished);
    StopProduct();
    // The registry and the product's data outlive the restart. Without this, the next case would
    // find the result or the request for a reboot of the one before.
    ProductSyncDataAccessor(core.Core(), true)
        .GetData()
        .items.Remove(state_item::kProductForceUpdateNeedReboot);
    GetUnprotectedKeyLocation(core.Locator()).Delete(core.Locator());
    GetProtectedKeyLocation().Delete(core.Locator());
  }
}

// A setup program that hangs, or waits for a user who has gone, keeps the databases as they are for
// a day at most.
TEST_F(ProductUpdateThreads, AwaitsNoEndThatNeverComes) {
  drives.Write(u"C:\\run.exe", "#!/bin/sh\n");
  // Never resumed, so it runs without an end for both passes. The logic must stop waiting by the
  // clock alone.
  windows::SuspendedProcess program;
  ASSERT_TRUE(program.Create({u"C:\\run.exe", u"run"}));
  for (const bool hasSucceeded : {false, true}) {
    StoreState(State::WaitInteractInstRes);
    StartProduct();
    EXPECT_EQ(update->WatchSetupProcess(program.Id()), qon::sOk);
    if (hasSucceeded) WriteResult(u"user", 0, /*wasSilent=*/false, /*isRetriable=*/false);
    // Not After: the watch of a program that does not end may keep a task busy. One millisecond
    // before the day is over the updater is still refused, even if a result of success is there
    // already; after that the result decides.
    clock.Advance(kDay - 1);
    EXPECT_FALSE(AskForUpdater());
    clock.Advance(1);
    EXPECT_TRUE(Reaches(hasSucceeded ? State::Stage1Finished : State::WaitRemindLaterSchedule));
    EXPECT_TRUE(AskForUpdater());
    StopProduct();
  }
}

TEST_F(ProductUpdateThreads, LetsAnInstallationGoOnWhoseServiceWasKilled) {
  StartProduct();
  BeginInstallation();
  // The event's name is stored with the installation, so the next start can find it. The test
  // later holds an event of that name in place of the setup program, and the start must signal it
  // after pausing the self-protection.
  const std::u16string name = UpdateRecord(core.Locator(), storage).continueInstall.Get();
  StopProduct();
  server.EndInstallation();
  // The setup program keeps the event, and waits for it.
  windows::NamedEvent mayGoOn;
  ASSERT_TRUE(mayGoOn.Create(name));
  core.calls->Take();
  StartProduct();
  ASSERT_THAT(core.calls->Take(), Contains("Pause"));
  EXPECT_TRUE(mayGoOn.Wait());
}

TEST_F(ProductUpdateThreads, EndsAnInstallationWhateverTheHostRefuses) {
  struct Catalogs final : qon::Object<qon::ICatalogRegistrar> {
    result_t UnregisterCatalogs() override { throw std::runtime_error("not now"); }
  };
  core.Register<qon::ICatalogRegistrar>(qon::MakeObject<Catalogs>());
  // Held here so that the service can be put back after each removal. While it is gone, neither
  // the free space nor the folder of the setup program can be found out.
  const auto environment = qon::TryGetInterface<qon::IEnvironment>(core.Locator());
  for (const auto& [category, after] :
       {std::pair(0u, State::Stage1Finished), std::pair(3u, State::Stage1Failed)}) {
    StoreState(State::WaitSilentInstRes);
    StartProduct();
    WriteResult(u"", category, false, false);
    core.Remove<qon::IEnvironment>();
    // Five minutes are enough where a result is there. The cleanup that throws and the missing
    // environment must not keep the state from being stored.
    EXPECT_EQ(After(5 * kMinute), after);
    core.Register<qon::IEnvironment>(environment);
    StopProduct();
    GetProtectedKeyLocation().Delete(core.Locator());
  }

  // Nobody knows whether there is room, or where the program lies.
  StoreState(State::WaitStartInstall);
  StartProduct(StartKind::kAfterReboot);
  core.Remove<qon::IEnvironment>();
  EXPECT_EQ(After(30 * kMinute), State::WaitConflictTasks);
  core.Register<qon::IEnvironment>(environment);
  EXPECT_EQ(After(60 * kMinute), State::WaitReloadDistrSchedule) << "it is not there";
  StopProduct();

  StoreState(State::WaitInteractInstRes);
  StartProduct();
  core.Remove<qon::IEnvironment>();
  std::u16string path, parameters;
  // Result codes below zero are errors. The failure must also end the attempt, or the state would
  // go on awaiting a program that was not started.
  EXPECT_LT(update->GetSetupCommand(path, parameters), 0);
  EXPECT_EQ(GetState(), State::WaitRemindLaterSchedule);
  core.Register<qon::IEnvironment>(environment);
  EXPECT_EQ(After(2 * kDay), State::ShowNewVersion);
}

TEST_F(ProductUpdateThreads, TakesNoResultForThatOfAnotherInstallation) {
  StartProduct();
  BeginInstallation();
  // Nobody has started an interactive installation. Neither a watch nor a result in the user's key
  // may end the silent one, which has its own key, and an hour without an end is not enough
  // either, as its program still runs.
  EXPECT_EQ(update->WatchSetupProcess(5'000'000), qon::sOk);
  WriteResult(u"user", 4, false, false);
  EXPECT_EQ(update->WatchSetupProcess(5'000'000), qon::sOk);
  clock.Advance(60 * kMinute);
  EXPECT_FALSE(AskForUpdater());
  EXPECT_EQ(StoredState(), State::WaitSilentInstRes);
  WriteResult(u"", 3, true, false);
  server.EndInstallation();
  ASSERT_TRUE(Reaches(State::Stage1Failed));

  // The user tries three times. The last two times he does not let the program run.
  std::u16string path, parameters;
  EXPECT_EQ(Say(ProductUpdateCommand::kUpdateFromProblemList), State::WaitInteractInstRes);
  EXPECT_EQ(update->GetSetupCommand(path, parameters), qon::sOk);
  WriteResult(u"user", 4, false, false);
  EXPECT_EQ(update->WatchSetupProcess(5'000'000), qon::sOk);
  EXPECT_EQ(GetState(), State::WaitRemindLaterSchedule);
  TakeStatistics();
  EXPECT_EQ(Say(ProductUpdateCommand::kUpdateFromProblemList), State::WaitInteractInstRes);
  // Asking for the command again starts the hour anew: 110 minutes pass without a change. The
  // attempt ends 60 minutes after the second request, and counts as postponed since no program has
  // reported anything.
  for (int i = 0; i < 2; ++i) {
    EXPECT_EQ(update->GetSetupCommand(path, parameters), qon::sOk);
    EXPECT_EQ(After(55 * kMinute), State::WaitInteractInstRes);
  }
  EXPECT_EQ(After(5 * kMinute), State::WaitRemindLaterSchedule);
  EXPECT_THAT(TakeStatistics(), ElementsAre("2 0", "3 0")) << "nothing has failed";

  // Nobody watches the one that succeeds, and another user does not know of it.
  EXPECT_EQ(Say(ProductUpdateCommand::kUpdateFromProblemList), State::WaitInteractInstRes);
  // The result is there before the command is asked for, as another user's attempt would leave it.
  // The request must not discard it, and the next look finds the success.
  WriteResult(u"user", 0, false, false);
  EXPECT_EQ(update->GetSetupCommand(path, parameters), qon::sOk);
  EXPECT_EQ(After(5 * kMinute), State::Stage1Finished);
}

TEST_F(ProductUpdateThreads, WatchesManyProgramsWithoutHoldingUpOthers) {
  StoreState(State::WaitInteractInstRes);
  StartProduct();
  drives.Write(u"C:\\run.exe", "#!/bin/sh\n");
  std::vector<std::unique_ptr<windows::SuspendedProcess>> programs;
  // The watch is opened before the process goes, since its id could no longer be opened
  // afterwards. Waiting for the end makes sure that the logic can see it, too.
  const auto endLast = [&] {
    windows::ProcessEndWatch end;
    ASSERT_TRUE(end.Open(programs.back()->Id()));
    programs.pop_back();
    EXPECT_EQ(end.Wait(), windows::ProcessEndWatch::kEnded);
  };
  for (int i = 0; i < 40; ++i) {
    const auto& program = programs.emplace_back(std::make_unique<windows::SuspendedProcess>());
    ASSERT_TRUE(program->Create({u"C:\\run.exe", u"run"}));
    EXPECT_EQ(update->WatchSetupProcess(program->Id()), qon::sOk);
    // The same program twice: it has to count once, or its single end would leave an entry over
    // and keep the updater out.
    EXPECT_EQ(update->WatchSetupProcess(program->Id()), qon::sOk);
  }
  clock.Advance(120 * kMinute);
  EXPECT_FALSE(AskForUpdater());
  std::binary_semaphore done{0};
  // Runs on the thread pool that the watches could use up. Were each of the 40 programs to occupy
  // a thread, this might not be run and the wait below would not end.
  EXPECT_EQ(RunAsync(core.Core(), [&] { done.release(); }), qon::sOk);
  done.acquire();
  while (programs.size() > 1) endLast();
  // Another user's has failed, as one runs already.
  WriteResult(u"user", 4, false, false);
  EXPECT_EQ(update->WatchSetupProcess(5'000'000), qon::sOk);
  EXPECT_FALSE(AskForUpdater()) << "one goes on";
  // Replaces the failure while the last program still runs. The result is judged when no watched
  // program is left, so the success counts.
  WriteResult(u"user", 0, false, false);
  endLast();
  EXPECT_TRUE(Reaches(State::Stage1Finished));
}

TEST_F(ProductUpdateThreads, KeepsUpdatesAndMigrationsAwayFromAnInstallation) {
  StartProduct();
  EXPECT_TRUE(AskForUpdater());
  EXPECT_TRUE(AskForMigration());
  // The questions above were answered with yes, so an updater and a migration now count as
  // running. The restart forgets them; otherwise they would hold up the installation that follows.
  RestartProduct();

  BeginInstallation();
  EXPECT_FALSE(AskForUpdater());
  EXPECT_FALSE(AskForMigration());
  WriteResult(u"", 0, true, false);
  server.EndInstallation();
  EXPECT_TRUE(Reaches(State::Stage1Finished));
  EXPECT_TRUE(AskForUpdater());
  EXPECT_FALSE(AskForMigration());
}

TEST_F(ProductUpdateThreads, InstallsOnceAMigrationMustBeOver) {
  // The program ends at once but writes nothing to the registry. Stage1Failed therefore shows here
  // that it was started.
  server.SetScript("1 result 0\n3 result 0\ninstall result 0\n");
  StartProduct();
  Publish(Offer("a"));
  clock.Advance(kDay - kMinute);
  EXPECT_TRUE(AskForMigration());
  EXPECT_EQ(After(kMinute), State::WaitConflictTasks);
  EXPECT_EQ(After(20 * 60 * kMinute), State::WaitConflictTasks);
  // Since the migration was allowed, one minute, 20 hours and now 4 hours have passed, 24 hours
  // and a minute in all. A migration is taken to be over by then, though nobody has told of its
  // end.
  clock.Advance(4 * 60 * kMinute);
  EXPECT_TRUE(Reaches(State::Stage1Failed)) << "the program has told no result";
}

TEST_F(ProductUpdateThreads, WaitsForTheUpdaterThatRuns) {
  server.SetScript("1 result 0\n3 result 0\ninstall result 0\n");
  StartProduct();
  EXPECT_TRUE(AskForUpdater());
  Publish(Offer("a"));
  EXPECT_EQ(After(kDay), State::WaitConflictTasks);
  tessel::cProfileBase task;
  task.name = tessel::profile::kUpdater;
  // An updater that is broken off by the stop of the product has not really finished. The same
  // signal counts once the product is no longer stopping.
  core.lifeCycle->isStopping = true;
  core.Signals().OnTaskFinished(task);
  EXPECT_EQ(GetState(), State::WaitConflictTasks) << "it has ended with the product";
  core.lifeCycle->isStopping = false;
  core.Signals().OnTaskFinished(task);
  EXPECT_TRUE(Reaches(State::Stage1Failed)) << "the program has told no result";
}

TEST_F(ProductUpdateThreads, InstallsNothingThatIsNotOfferedAnyMore) {
  const std::pair<std::optional<ipm::VerCheck>, State> cases[] = {
      {std::nullopt, State::WaitForNewVersion}, {Offer("b"), State::WaitFirstNtfSchedule}};
  for (const auto& [offer, after] : cases) {
    StartProduct();
    BeginInstallation();
    // The installation is held, so Publish would wait for it. The change must be remembered and
    // take effect at the end of the program.
    Announce(offer);
    // A failure that may be tried again would lead to WaitStartInstall if the offer still stood.
    // As it does not, the setup file has to go as well.
    WriteResult(u"", 3, /*wasSilent=*/true, /*isRetriable=*/true);
    server.EndInstallation();
    EXPECT_TRUE(Reaches(after));
    EXPECT_EQ(qon::filesystem::CheckExists(GetSetupPath(core.Locator())), qon::sFalse);
    Publish(std::nullopt);
    StopProduct();
  }
  // Nor when the user has taken his time to answer.
  for (const auto command : {ProductUpdateCommand::kUpdateFromNewVersionScreen,
                             ProductUpdateCommand::kUpdateFromProblemList}) {
    StoreState(State::WaitRemindLaterSchedule);
    StartProduct();
    EXPECT_EQ(After(2 * kDay), State::ShowNewVersion);
    // The window that the user sees is not taken away from him. The withdrawal is noticed when he
    // answers.
    EXPECT_EQ(Publish(std::nullopt), State::ShowNewVersion);
    EXPECT_EQ(Say(command), State::WaitForNewVersion);
    StopProduct();
  }
}

TEST_F(ProductUpdateThreads, TakesTurnsWithPatches) {
  server.SetScript("1 result 0\n3 result 0\ninstall result 0\n");
  machinery->isPatching = true;
  StartProduct();
  Publish(Offer("a"));
  // Patches are held from the moment when the product wants to install, and not while it just
  // waits for the first notification.
  EXPECT_FALSE(machinery->arePatchesHeld);
  EXPECT_EQ(After(kDay), State::WaitConflictTasks);
  EXPECT_TRUE(machinery->arePatchesHeld) << "one would begin with each update";
  // Too little room for the installation, which may last. The patches are let go for that time and
  // held again once a later hourly look finds enough.
  drives.SetFreeSpace(500'000'000);
  EXPECT_EQ(After(60 * kMinute), State::WaitConflictTasks);
  EXPECT_FALSE(machinery->arePatchesHeld) << "there may be no room for months";
  drives.SetFreeSpace(10'000'000'000);
  EXPECT_EQ(After(60 * kMinute), State::WaitConflictTasks);
  EXPECT_TRUE(machinery->arePatchesHeld);
  machinery->isPatching = false;
  clock.Advance(60 * kMinute);
  EXPECT_TRUE(Reaches(State::Stage1Failed)) << "the program has told no result";
  EXPECT_FALSE(machinery->arePatchesHeld);
  StopProduct();

  using enum State;
  for (const State state : {WaitRemindLaterSchedule, WaitSilentInstRes, WaitInteractInstRes,
                            Stage1Finished, Stage1Failed}) {
    StoreState(state);
    const bool isInstalling = state != WaitRemindLaterSchedule && state != Stage1Failed;
    // The ordinary start comes first because it leaves an awaited installation stored as it is.
    // The start after a reboot settles it, so the other order would find a changed state.
    for (const StartKind kind : {StartKind::kOrdinary, StartKind::kAfterReboot}) {
      machinery->arePatchesHeld = false;
      // The patches must be held as soon as the logic exists, before a user interface is there and
      // before it is known how the installation has ended.
      LoadProduct(kind);
      EXPECT_EQ(machinery->arePatchesHeld, isInstalling) << "until its end is known";
      ShowUserInterface(kind);
      EXPECT_EQ(machinery->arePatchesHeld, isInstalling && kind == StartKind::kOrdinary);
      StopProduct();
    }
  }
}

TEST_F(ProductUpdateThreads, TakesFailuresAsTheyAreMeant) {
  const struct {
    std::uint32_t category;
    bool isRetriable;
    State state;
    std::vector<std::string> statistics;
  } cases[] = {{3, true, State::WaitStartInstall, {"1 0", "2 0"}},
               {3, false, State::Stage1Failed, {"1 0", "2 0", "5 3"}}};
  for (const auto& c : cases) {
    StartProduct();
    BeginInstallation();
    WriteResult(u"", c.category, true, c.isRetriable);
    server.EndInstallation();
    EXPECT_TRUE(Reaches(c.state));
    EXPECT_EQ(TakeStatistics(), c.statistics);
    // Stops the retriable case at WaitConflictTasks when it tries again, so that the state can be
    // compared without a second installation.
    reboots->isScheduled = true;
    std::uint32_t category = 0;
    qon::FileTime time = 0;
    // A failure that will be tried again is not reported: there is no result, no balloon and no "5
    // 3" in the statistics, and the category keeps its initial 0.
    EXPECT_EQ(update->GetLastUpdateResult(category, time), c.isRetriable ? qon::sFalse : qon::sOk);
    EXPECT_EQ(category, c.isRetriable ? 0 : c.category);
    EXPECT_EQ(balloons->Take().size(), c.isRetriable ? 0u : 1u);
    // Machines that only sleep are not restarted for weeks.
    clock.Advance(kDay);
    EXPECT_TRUE(Reaches(c.isRetriable ? State::WaitConflictTasks : c.state));
    Publish(std::nullopt);
    StopProduct();
    reboots->isScheduled = false;  // no earlier: conflicts are looked for after the state is stored
  }
}

// Attempts to have something else run as the service.
TEST_F(ProductUpdateThreads, RunsNothingThatWasChanged) {
  // Puts another program where the downloaded one lay. The old file is deleted first, as it may
  // still be open and could then not be written over.
  const auto replaceSetup = [this] {
    qon::filesystem::DeleteFile(GetSetupPath(core.Locator()));  // which may still run
    drives.Write(GetSetupPath(core.Locator()), "#!/bin/sh\n");
  };
  server.SetScript("1 result 0\n3 result 0\ninstall result 0\n");
  reboots->isScheduled = true;
  StartProduct();
  Publish(Offer("a"));
  EXPECT_EQ(After(kDay), State::WaitConflictTasks);
  replaceSetup();
  std::u16string path, parameters;
  // The file is compared with what was offered before its path is given out. A refusal leaves the
  // path empty, and a caller that overlooks the code has nothing to run. The state stays, as no
  // attempt of the user has begun.
  EXPECT_EQ(update->GetSetupCommand(path, parameters), qon::eAccessDenied);
  EXPECT_THAT(path, IsEmpty());
  EXPECT_EQ(GetState(), State::WaitConflictTasks);

  // What is refused is fetched again.
  replaceSetup();
  reboots->isScheduled = false;
  EXPECT_EQ(After(60 * kMinute), State::WaitReloadDistrSchedule);
  clock.Advance(180 * kMinute);
  EXPECT_TRUE(Reaches(State::Stage1Failed)) << "the program has told no result";

  // The user's own attempt ends, too, and does not keep the databases from their updates.
  replaceSetup();
  EXPECT_EQ(Say(ProductUpdateCommand::kUpdateFromProblemList), State::WaitInteractInstRes);
  EXPECT_FALSE(AskForUpdater());
  EXPECT_EQ(update->GetSetupCommand(path, parameters), qon::eAccessDenied);
  EXPECT_EQ(GetState(), State::WaitReloadDistrSchedule);
  EXPECT_FALSE(IsTold("NewVersionAvailable"));
  EXPECT_TRUE(AskForUpdater());
}

TEST_F(ProductUpdateThreads, LetsTheUserInterfaceInstall) {
  server.SetScript("1 result 0\n3 result 0\n");
  StartProduct();
  // Switched off while the product runs. After the download the logic goes straight to
  // Stage1Failed and tells of the new version, so that the user interface can start the
  // installation.
  update->DisableAutoInstall();
  Publish(Offer("a"));
  EXPECT_EQ(After(kDay), State::Stage1Failed);
  EXPECT_TRUE(IsTold("NewVersionAvailable"));

  std::u16string path, parameters;
  EXPECT_EQ(update->HandleGuiCommand(ProductUpdateCommand::kUpdateFromProblemList), qon::sOk);
  machinery->isPatching = true;
  // A patch is being installed, so the command is refused for now. The attempt goes on, and the
  // next request succeeds.
  EXPECT_LT(update->GetSetupCommand(path, parameters), 0);
  machinery->isPatching = false;
  EXPECT_EQ(update->GetSetupCommand(path, parameters), qon::sOk) << "the user has asked again";
  EXPECT_EQ(GetState(), State::WaitInteractInstRes);
  // The logic keeps the checked file open without allowing its deletion, so what the user starts
  // is what was checked.
  EXPECT_LT(qon::filesystem::DeleteFile(path), 0) << "nobody can replace it";
  EXPECT_EQ(path, GetSetupPath(core.Locator()));
  // The last switch tells the setup program where to leave its result: the unprotected key, which
  // is also where the logic looks for interactive installations.
  EXPECT_EQ(parameters, u" /uek /pAGREETOEULA=1 /pJOINNYQ=1" +
                            GetUnprotectedKeyLocation(core.Locator()).MakeResultKeySwitch());
  // A program that has ended before anybody watched it: no process has an id that high.
  WriteResult(u"user", 4, false, false);
  EXPECT_EQ(update->WatchSetupProcess(5'000'000), qon::sOk);
  EXPECT_EQ(GetState(), State::Stage1Failed);
  EXPECT_THAT(balloons->Take(), IsEmpty());
}

TEST_F(ProductUpdateThreads, LooksAtWhatContentOffers) {
  StartProduct();
  EXPECT_EQ(Publish(Offer("a", u"16.0.0.100")), State::WaitForNewVersion);
  EXPECT_EQ(Publish(Offer("b", u"16.0.1")), State::WaitFirstNtfSchedule);
  EXPECT_THAT(TakeStatistics(), SizeIs(1));
  // The same content id with another version is still the same offer and sends no second event. A
  // new id sends one, even with an unchanged version.
  EXPECT_EQ(Publish(Offer("b", u"16.0.2")), State::WaitFirstNtfSchedule);
  EXPECT_THAT(TakeStatistics(), IsEmpty());
  EXPECT_EQ(Publish(Offer("c", u"16.0.2")), State::WaitFirstNtfSchedule);
  EXPECT_THAT(TakeStatistics(), SizeIs(1));
  EXPECT_EQ(Publish(std::nullopt), State::WaitForNewVersion);
  EXPECT_EQ(After(10 * kDay), State::WaitForNewVersion);
}

TEST_F(ProductUpdateThreads, TakesNoOldSetupForThatOfANewVersion) {
  StartProduct();
  const std::u16string setup = GetSetupPath(core.Locator());
  drives.Write(setup, "of the version that was installed last");
  Publish(Offer("a"));
  EXPECT_EQ(qon::filesystem::CheckExists(setup), qon::sFalse);
}

// It may take as much room as the product itself.
TEST_F(ProductUpdateThreads, RemovesTheSetupOfTheVersionThatRunsButNotOfTheNext) {
  const std::u16string setup = GetSetupPath(core.Locator());
  StoreState(State::Stage1Finished);
  // The first start after the setup keeps the file, as its program may not have ended yet. The
  // start after that removes it.
  drives.Write(setup, "it may still run");
  core.environment->Set(u"ProductVersion", u"17.0.0.1");
  StartProduct(StartKind::kFirstSinceInstall);
  EXPECT_EQ(qon::filesystem::CheckExists(setup), qon::sOk);
  RestartProduct();
  EXPECT_EQ(qon::filesystem::CheckExists(setup), qon::sFalse);
  StopProduct();

  StoreState(State::Stage1Failed);
  drives.Write(setup, "of the next version");
  StartProduct();
  EXPECT_EQ(GetState(), State::Stage1Failed);
  EXPECT_EQ(qon::filesystem::CheckExists(setup), qon::sOk);
}

TEST_F(ProductUpdateThreads, OffersAVersionAgainThatCouldNotBeScheduled) {
  StartProduct();
  // With this value the waiting time of an offer that is spread over several days cannot be worked
  // out. The offer must not be noted as taken, or the same one announced again would be ignored.
  core.environment->Set(u"PCID", u"none");
  ipm::VerCheck offer = Offer("a");
  offer.loadBalance = 4;
  EXPECT_EQ(Publish(offer), State::WaitForNewVersion);
  core.environment->Set(u"PCID", u"{03000000-0000-0000-0000-000000000000}");
  EXPECT_EQ(Publish(offer), State::WaitFirstNtfSchedule);
  EXPECT_EQ(After(kDay), State::WaitFirstNtfSchedule) << "this machine waits three days";
}

TEST_F(ProductUpdateThreads, OffersNothingToAUserWhoWantsNoNewVersions) {
  const auto setNotifications = [this](std::uint32_t value) {
    // The accessor is a temporary and is gone before the signal below. Were it still held, the
    // logic would wait for the product's data and the test for the logic.
    ProductSyncDataAccessor(core.Core(), true)
        .GetData()
        .GetStateData()
        .Set(&tessel::cProductSettings::NewVersionNotifications, value);
    core.Signals().OnSettingsChanged({}, {});
    return GetState();
  };
  StartProduct();
  EXPECT_EQ(Publish(Offer("a")), State::WaitFirstNtfSchedule);
  EXPECT_EQ(setNotifications(2), State::Disabled);
  EXPECT_EQ(After(10 * kDay), State::Disabled);
  // Nothing is published again: the logic has to ask for the offer that the content still holds.
  EXPECT_EQ(setNotifications(0), State::WaitFirstNtfSchedule);
}

TEST_F(ProductUpdateThreads, AsksAgainWhenTheInstalledAgreementIsLost) {
  drives.Write(u"C:\\new.txt", "new");
  // This file is not on the drive, so the texts cannot be compared. The user is asked rather than
  // taken to have agreed.
  agreements->eula = {{u"de", u"C:\\lost.txt", u""}};
  server.SetScript("1 agreement 1 de C:\\new.txt, result 0\n3 result 0\n");
  StartProduct();
  Publish(Offer("a"));
  EXPECT_EQ(After(kDay), State::ShowNewVersion);
}

TEST_F(ProductUpdateThreads, DownloadsOnlyWhereThatCostsNobodyAnything) {
  StartProduct();
  Publish(Offer("a"));
  networking->changed(true);
  // One byte less than the download needs, which is 480 MiB or 503,316,480 bytes. Exactly that
  // many are enough further down. The shortage and the paid connection each hold it up alone.
  drives.SetFreeSpace(480ull * 1024 * 1024 - 1);
  EXPECT_EQ(After(kDay), State::WaitStartDownload);
  networking->changed(false);
  EXPECT_EQ(GetState(), State::WaitStartDownload);
  drives.SetFreeSpace(480ull * 1024 * 1024);
  // The answer is held so that DownloadDistrSilent lasts long enough to be seen and to be broken
  // off by the paid connection.
  core.Get<fake::Web>().Put(SetupServer::kUrl, {.body = server.Program(), .isHeld = true});
  clock.Advance(60 * kMinute);
  ASSERT_TRUE(Reaches(State::DownloadDistrSilent));
  networking->changed(true);
  EXPECT_EQ(GetState(), State::WaitStartDownload);
}

TEST_F(ProductUpdateThreads, TakesNoOldDownloadForTheNewOne) {
  auto& web = core.Get<fake::Web>();
  web.Put(SetupServer::kUrl, {.status = 500, .body = "sorry", .isHeld = true});
  StartProduct();
  Publish(Offer("a"));
  clock.Advance(kDay);
  ASSERT_TRUE(Reaches(State::DownloadDistrSilent));
  while (web.TakeRequests().empty()) std::this_thread::yield();
  {
    // While the logic waits for the product's data, the download fails, and its result waits, too.
    ProductSyncDataAccessor data(core.Core(), false);
    core.Signals().OnSettingsChanged({}, {});
    networking->changed(true);
    networking->changed(false);
    web.Put(SetupServer::kUrl, {.body = server.Program()});
    core.tracer->Clear();
    web.GoOn();
    // Waits until the result of the failed download has been queued. It depends on the wording of
    // that trace message; if the message changes, the loop does not end.
    while (core.tracer->Text().find("Pipeline received new task") == std::string::npos) {
      std::this_thread::yield();
    }
  }
  reboots->isScheduled = true;
  // Reached only if the download begun last has counted. Had the logic taken the old status 500
  // for it, the state would be WaitReloadDistrSchedule.
  EXPECT_EQ(GetState(), State::WaitConflictTasks);
}

// The server sends next to nothing, or the program hangs that fetches the rest.
TEST_F(ProductUpdateThreads, TriesADownloadAgainThatDoesNotEnd) {
  auto& web = core.Get<fake::Web>();
  web.Put(SetupServer::kUrl, {.body = server.Program(), .isHeld = true});
  StartProduct();
  Publish(Offer("a"));
  clock.Advance(kDay);
  ASSERT_TRUE(Reaches(State::DownloadDistrSilent));
  while (web.TakeRequests().empty()) std::this_thread::yield();
  // Serves the next request, while the first one stays held. After a day the logic gives up the
  // old download and gets the program with a new one.
  web.Put(SetupServer::kUrl, {.body = server.Program()});
  reboots->isScheduled = true;
  clock.Advance(kDay);
  EXPECT_TRUE(Reaches(State::WaitConflictTasks));
}

TEST_F(ProductUpdateThreads, TriesADownloadAgainThatCouldNotBegin) {
  StartProduct();
  Publish(Offer("a"));
  const auto threads = qon::TryGetInterface<qon::IThreadPoolFactory>(core.Locator());
  // The download cannot even be started without this service. That must count as a failed attempt
  // with a new date, and not leave the state at DownloadDistrSilent.
  core.Remove<qon::IThreadPoolFactory>();
  EXPECT_EQ(After(kDay), State::WaitReloadDistrSchedule);
  core.Register<qon::IThreadPoolFactory>(threads);
  core.Remove<IParamResolver>();
  EXPECT_EQ(After(180 * kMinute), State::WaitReloadDistrSchedule);
}

TEST_F(ProductUpdateThreads, FindsTheAddressThatCouldNotBeStored) {
  server.SetScript("1 result 0\n3 result 0\n");
  reboots->isScheduled = true;
  StoreState(State::WaitReloadDistrSchedule);
  // As if storing the address had failed. The retry has to take it from the offer that the content
  // still holds.
  UpdateRecord(core.Locator(), storage).distributiveUrl.Reset();
  StartProduct();
  EXPECT_EQ(After(180 * kMinute), State::WaitConflictTasks);
}

TEST_F(ProductUpdateThreads, AwaitsNoInstallationThatTheStopHasForestalled) {
  server.SetScript("1 result 0\n3 result 0\n");
  reboots->isScheduled = true;
  StartProduct();
  Publish(Offer("a"));
  EXPECT_EQ(After(kDay), State::WaitConflictTasks);
  reboots->isScheduled = false;
  const auto slow = SlowFiles::PutInto(core);
  clock.Advance(60 * kMinute);
  // Blocks until the logic reads the program to check it, so the stop comes between the decision
  // to install and the start of the program.
  slow->reads.acquire();  // for the check of the program
  // Not StopProduct, which would wait for the tasks while one of them waits for goOn. The read is
  // let go after the signal, and only then are the tasks awaited.
  core.Signals().OnStop();
  slow->TakeOutOf(core);
  slow->goOn.release();
  core.WaitForTasks();
  // The product has been told to stop already; without this the destructor would do it a second
  // time.
  update = nullptr;
  EXPECT_EQ(StoredState(), State::WaitReloadDistrSchedule);
}

TEST_F(ProductUpdateThreads, InstallsOnceEvenIfNothingCanBeStored) {
  server.SetScript("1 result 0\n3 result 0\ninstall driver\n");
  reboots->isScheduled = true;
  StartProduct();
  Publish(Offer("a"));
  EXPECT_EQ(After(kDay), State::WaitConflictTasks);
  const std::u16string stored =
      u"HKEY_LOCAL_MACHINE\\" + GetProtectedKeyLocation().base + u"\\data";
  // From here on the new state cannot be written. The logic must go by what it knows in memory, or
  // it would find the old state again and start the installation repeatedly; a single
  // "RequestExport" shows that it began once.
  machine->registryErrors[stored] = windows::ERROR_DISK_FULL;
  reboots->isScheduled = false;
  core.calls->Take();
  After(60 * kMinute);
  EXPECT_THAT(core.calls->Take(), ::testing::Contains("RequestExport").Times(1));
  machine->registryErrors.clear();
}

TEST_F(ProductUpdateThreads, InstallsOnlyWhenTheMachineCanTakeIt) {
  server.SetScript("1 result 0\n3 result 0\ninstall result 0\n");
  StartProduct();
  machine->Part<fake::PowerStatus>().batteryFlag = windows::kBatteryLow;
  Publish(Offer("a"));
  // A low battery is a conflict like a pending restart, looked at again every hour. An unknown
  // battery state does not stand in the way.
  EXPECT_EQ(After(kDay), State::WaitConflictTasks);
  machine->Part<fake::PowerStatus>().batteryFlag = windows::kBatteryUnknown;
  clock.Advance(60 * kMinute);
  EXPECT_TRUE(Reaches(State::Stage1Failed));
}

TEST_F(ProductUpdateThreads, KeepsItsTimesWhenNobodyIsThereYet) {
  using enum State;
  // What a start finds when a schedule has run out with nobody there. It is caught up on once the
  // user interface comes. The exception is an installation after a reboot, which gets its half
  // hour anew and so stays at WaitStartInstall.
  const struct {
    State before;
    StartKind kind;
    State after;
  } cases[] = {{WaitFirstNtfSchedule, StartKind::kOrdinary, WaitStartDownload},
               {WaitRemindLaterSchedule, StartKind::kAfterReboot, ShowNewVersion},
               {WaitReloadDistrSchedule, StartKind::kOrdinary, WaitStartDownload},
               {WaitStartInstall, StartKind::kOrdinary, WaitConflictTasks},
               {WaitStartInstall, StartKind::kAfterReboot, WaitStartInstall}};
  // Without free space and with a restart scheduled, the logic stops before a download or an
  // installation, so the states below can be compared.
  drives.SetFreeSpace(0);
  reboots->isScheduled = true;
  for (const auto& c : cases) {
    StoreState(c.before);
    StartProduct(StartKind::kAfterReboot);  // which sets the schedule
    StopProduct();
    LoadProduct(c.kind);
    // A week is longer than any of the dates set above. It passes between the load and the arrival
    // of the user interface, when nothing may be shown or begun.
    clock.Advance(7 * kDay);
    ShowUserInterface(c.kind);
    EXPECT_EQ(GetState(), c.after) << qon::NameOf(c.before) << ' ' << static_cast<int>(c.kind);
    StopProduct();
  }
}

TEST_F(ProductUpdateThreads, KeepsQuietWhileBalloonsAreSilent) {
  silentMode->isSilent = true;
  StoreState(State::WaitRemindLaterSchedule);
  StartProduct();
  EXPECT_EQ(After(7 * kDay), State::WaitRemindLaterSchedule);
  silentMode->off();
  EXPECT_EQ(GetState(), State::ShowNewVersion);
}

TEST_F(ProductUpdateThreads, TellsTheWholeStoryOfTheMachineOnce) {
  core.environment->Set(u"PcType", u"2");
  StartProduct();
  Publish(Offer("a"));
  const auto sent = core.Get<fake::StatisticsTransport>().Take();
  ASSERT_THAT(sent, SizeIs(1));
  EXPECT_EQ(sent[0].name, u"0x701e6b9a");
  const auto event = sent[0].As<ProductUpdateEvent>();
  EXPECT_EQ(event.machineId, "{machine}");
  EXPECT_EQ(event.newProductFullVersion, "17.0.0.1");
  EXPECT_EQ(event.wodkId, 77u);
  EXPECT_EQ(event.localization, "de");
  EXPECT_EQ(event.localizationCustomization, "custom1");
  EXPECT_EQ(event.osMajorVer, 10u);
  EXPECT_EQ(event.osBits, 32u);
  EXPECT_EQ(event.applicationId, 4242u);
  EXPECT_EQ(event.applicationIdTo, 5u);
  EXPECT_EQ(event.pcType, 2u);
}

TEST_F(ProductUpdateThreads, TellsNothingFromBeforeTheUserHasLeftTheNetwork) {
  const auto participation = qon::MakeObject<Participation>();
  core.Register<INyqParticipationEventsSubscription>(participation);
  for (const bool hasLeft : {false, true}) {
    StoreState(State::WaitSilentInstRes);
    WriteResult(u"", 0, /*wasSilent=*/true, /*isRetriable=*/false);
    // The steps of ShowUserInterface are done by hand, because the change of participation has to
    // come before the delayed startup, when the event is sent.
    LoadProduct(StartKind::kAfterReboot);
    core.Signals().OnStartup(true);
    update->Subscribe(static_cast<IProductUpdateEvents*>(gui.Get()));
    core.WaitForTasks();
    if (hasLeft) {
      participation->Change(false);
      // He joins again at once, so the event is not held back by his present choice. What was
      // gathered before he left must be gone for good.
      participation->Change(true);
    }
    core.Signals().OnStartupDelayed();
    core.WaitForTasks();
    EXPECT_THAT(TakeStatistics(), SizeIs(hasLeft ? 0 : 1));
    StopProduct();
  }
}

TEST_F(ProductUpdateThreads, AnswersWhatTheUserInterfaceAsksAfterAnUpgrade) {
  WriteResult(u"user", 0, /*wasSilent=*/true, false);
  core.environment->Set(u"ShouldShowNewAgreements", u"1");
  // The product's language is "de-custom1", so the text for "de-DE" is chosen although "en" comes
  // first. The other agreement exists in "en" alone and is taken from there.
  agreements->eula = {{u"en", u"C:\\en.txt", u""}, {u"de-DE", u"C:\\de.txt", u""}};
  agreements->nyq = {{u"en", u"C:\\nyq.txt", u""}};
  StoreState(State::WaitForNewVersion);
  SetPersistentValue(OpenPersistentValue<bool>(storage, "PreviousVersionUninstallFailedNotifier",
                                               "IsPrevVerUninstFailed", false),
                     true);
  StartProduct(StartKind::kFirstSinceInstall);

  EXPECT_EQ(update->CheckPrevVersionUninstall(), qon::sOk);
  // The flag is used up by the first question, so the user is told once.
  EXPECT_EQ(update->CheckPrevVersionUninstall(), qon::sFalse);
  std::vector<AgreementInfo> eula;
  AgreementInfo nyq;
  bool show = false, showSeparately = true;
  EXPECT_EQ(update->GetOnSuccessAgreements(eula, nyq, showSeparately), qon::sOk);
  ASSERT_THAT(eula, SizeIs(1));
  EXPECT_EQ(eula[0].path, u"C:\\de.txt");
  EXPECT_EQ(nyq.path, u"C:\\nyq.txt");
  EXPECT_FALSE(showSeparately);

  update->ShouldShowUpgradeSuccess(show);
  EXPECT_TRUE(show);
  update->UpgradeSuccessShown();
  update->ShouldShowUpgradeSuccess(show);
  EXPECT_FALSE(show);

  // The next version may come with other agreements.
  StopProduct();
  WriteResult(u"user", 0, /*wasSilent=*/true, false);
  // The running version is the one that was awaited, so this start counts as the end of a
  // successful update and the message is due again.
  UpdateRecord(core.Locator(), storage).newVersion.Set(u"16.0.0.100");
  LoadProduct(StartKind::kAfterReboot);
  core.Signals().OnPostInstall(PostInstallReason::kSilentUpdate);
  update->ShouldShowUpgradeSuccess(show);
  EXPECT_TRUE(show);

  // The machine is switched off before anybody has logged on.
  StopProduct();
  // No post-install signal this time. That the message is still due must come from the storage,
  // where it stays until UpgradeSuccessShown is called.
  LoadProduct(StartKind::kAfterReboot);
  update->ShouldShowUpgradeSuccess(show);
  EXPECT_TRUE(show);
}

}  // namespace
}  // namespace bl::product_update
