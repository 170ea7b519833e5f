#include "statistics_logic.h"

#include <gmock/gmock.h>

#include "platform/qon/network_names.h"
#include "platform/tessel/messages.h"
#include "platform/testing/clock.h"
#include "platform/testing/drive_root.h"
#include "platform/testing/host_names.h"
#include "platform/testing/machine.h"
#include "platform/testing/object_services.h"
#include "platform/testing/statistics_send_policy.h"
#include "platform/testing/statistics_transport.h"
#include "wud_platform/bl/interfaces/eula.h"
#include "wud_platform/bl/interfaces/machine_id.h"
#include "wud_platform/bl/interfaces/nyq_info.h"
#include "wud_platform/src/bl_lib/logic/settings/persistent_storage.h"
#include "wud_platform/src/bl_lib/testing/fake_scheduler.h"

namespace bl {
namespace {

using reporting::UpdaterReportEvent;
using reporting::UpdaterReportKind;
using ::testing::Each;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::Not;

struct User final : qon::Object<INyqMembershipCheck, IEula,
                                EventsSubscriptionImpl<INyqParticipationEventsSubscription>> {
  std::atomic<bool> takesPart{true};
  std::atomic<bool> hasAccepted{true};
  qon::result_t CheckMembership() override { return takesPart ? qon::sOk : qon::sFalse; }
  qon::result_t IsAccepted(bool& accepted) override { return accepted = hasAccepted, qon::sOk; }
  void Decide(bool participates) {
    takesPart = participates;
    NotifySinks(&INyqParticipationEvents::OnParticipationChanged, participates);
  }
};

struct LastUpdate final : qon::Object<IUpdateState> {
  std::uint64_t GetLastUpdateTime() override { return fake::StoppedClock::kDefaultTime; }
};

struct ProductState final : qon::Object<IProductStatesReader> {
  std::vector<std::string> items;
  std::function<void()> onQuestion = [] {};
  qon::result_t GetItems(std::vector<std::string>& out) override {
    onQuestion();
    return out = items, qon::sOk;
  }
};

// The network of a host that breaks down instead of answering.
struct BrokenTransport final : qon::Object<qon::INamedStatisticsTransport> {
  qon::result_t SendNamed(qon::RecordRef, const std::u16string&) override {
    throw std::bad_alloc();
  }
};

struct SlowResolver final : qon::Object<qon::IHostResolver> {
  std::function<void()> onQuestion;
  qon::result_t Resolve(const std::u16string&, std::vector<std::string>&) override {
    return onQuestion(), qon::eNotFound;
  }
};

struct MachineId final : qon::Object<IMachineIdService> {
  qon::result_t GetMachineId(std::u16string& id, bool) override {
    id = u"{01020304-0506-0708-090A-0B0C0D0E0F10}";
    return qon::sOk;
  }
};

struct UiRecord {
  static constexpr qon::SerialId serid = 0xF2E613E2;
  std::string window;
  QON_FIELDS(UiRecord, window)
};
QON_RECORD(UiRecord)

struct EngineSettings {
  static constexpr qon::SerialId serid = 0x0E570031;
  std::uint32_t depth = 0;
  std::u16string ProxyPassword;
  std::u16string accountName;
  QON_FIELDS(EngineSettings, depth, ProxyPassword, accountName)
};
QON_RECORD(EngineSettings)

class StatisticsLogicTest : public ::testing::Test {
 protected:
  StatisticsLogicTest() {
    core.Register(INyqMembershipCheck::iid, static_cast<INyqMembershipCheck*>(user.Get()));
    core.Register(IEula::iid, static_cast<IEula*>(user.Get()));
    core.Register(INyqParticipationEventsSubscription::iid,
                  static_cast<INyqParticipationEventsSubscription*>(user.Get()));
    core.Register(qon::objptr_t<IProductStatesReader>(productState));
    core.Register(qon::objptr_t<IMachineIdService>(qon::MakeObject<MachineId>()));
    machine->version = {.major = 6, .minor = 1, .servicePackMajor = 1};
    core.environment->Set(u"UpdateRoot", u"C:\\bases");
    statistics = MakeLogic<StatisticsLogic>(
        core.Environment(),
        qon::objptr_t<IPersistentStorage>(MakeLogic<PersistentStorage>(core.Environment())),
        qon::objptr_t<IUpdateState>(qon::MakeObject<LastUpdate>()));
  }

  void Start(std::uint32_t cacheAmount = 1) {
    core.Provide<IScheduler>(qon::MakeObject<FakeScheduler>(core));
    tessel::cProductSettings settings;
    settings.UIStatCacheAmount = cacheAmount;
    core.Signals().OnObjectInitDone();
    core.Signals().OnSettingsApplied(settings);
    core.Signals().OnStartup(true);
    core.calls->Take();
    core.tracer->Clear();
  }

  template <class Event = tessel::cDetectObjectInfo>
  static Event Detection(const char16_t* taskType, std::u16string name) {
    Event event;
    event.m_sTaskType = taskType;
    event.m_sTaskName = u"Scan_My_Computer";
    event.m_sObjectName = std::move(name);
    event.m_sDetectName = u"Test.File";
    event.m_nObjectStatus = 2;
    event.m_qwBaseRecordId = 7;
    return event;
  }
  static tessel::cNetworkAttackInfo Attack(tessel::TesselIpAddress attacker) {
    tessel::cNetworkAttackInfo attack;
    attack.m_sTaskType = u"ids";
    attack.state = 4;
    attack.protocol = 6;
    attack.localPort = 445;
    attack.description = u"Test.Attack";
    attack.address = attacker;
    return attack;
  }
  void Send(qon::RecordRef event, tessel::Object* object = nullptr,
            std::uint32_t messageClass = tessel::kImportantEventsClass, std::uint32_t id = 1) {
    core.tessel.Root().SendMessage(
        {.messageClass = messageClass, .messageId = id, .buffer = event, .context = object});
  }
  void ChangeState(const char16_t* task, std::uint32_t state) {
    tessel::cProfileBase profile;
    profile.name = task;
    profile.state = state;
    profile.lastError = 5;
    Send(profile, nullptr, tessel::kTaskMessageClass, tessel::kTaskStateChanged);
  }
  void Report(UpdaterReportKind kind, std::uint32_t code, std::u16string text = {}) {
    statistics->OnReportEvent({}, UpdaterReportEvent{kind, code, std::move(text)});
  }
  std::vector<std::string> TakeSent() {
    std::vector<std::string> sent;
    for (const auto& record : core.Get<fake::StatisticsTransport>().Take()) {
      sent.push_back(record.Text());
    }
    return sent;
  }

  fake::DriveRoot drives;
  fake::Machine machine;
  fake::StoppedClock clock;
  TestCore core;
  const qon::objptr_t<User> user = qon::MakeObject<User>();
  const qon::objptr_t<ProductState> productState = qon::MakeObject<ProductState>();
  qon::objptr_t<StatisticsLogic> statistics;
};

// One row for each event: the record that leaves with the user's consent, with the fields that hold
// something. Without consent nothing leaves.
TEST_F(StatisticsLogicTest, SendsOneRecordForEachEventAndNothingWithoutConsent) {
  const std::string time = "130701927020000000";
  const std::string header = " hdr.os_version=7 hdr.os_sp=Service Pack 1";
  const std::string verdict =
      " verdict=Test.File verdict_info.base_rec_id=7 verdict_info.last_base_update_time=" + time;
  const std::string md5 = " object_md5=ac6ad5d9b99757c3a878f2d275ace198 object_size=2";
  const std::string sha =
      " object_sha2=9b8db510ef42b8ed54a3712636fda55a4f8cfcd5493e20b74ab00cd4f3979f2d";
  const std::string commonInfo =
      " common_info.os_version=7 common_info.os_sp=Service Pack 1"
      " common_info.machine_id=0102030405060708090a0b0c0d0e0f10"
      " common_info.product_localization=en-US common_info.date_time=" +
      time;
  const std::string databases =
      " error_info.root_index_file_name=C:\\bases"
      " error_info.last_update_time=" +
      time;
  const std::string uiHeader =
      " header.os_version=7 header.os_sp=Service Pack 1 header.product_localization=en-US"
      " header.is_interactive=1 header.machine_id=0102030405060708090a0b0c0d0e0f10";
  const auto message = [&](const std::string& event) {
    return "0x55f966b0 Data={\"Common\":{\"ContentId\":\"news-1\",\"WodkId\":1,"
           "\"ApplicationId\":0,\"ApplicationVersion\":\"16.0.1.596\",\"Localization\":\"en-US\","
           "\"RebrandingCode\":\"\",\"ApplicationState\":[\"BasesOld\"],\"MorvathId\":\"\","
           "\"MachineId\":\"01020304-0506-0708-090A-0B0C0D0E0F10\",\"StatisticsDate\":" +
           time + ",\"QpxStatus\":0,\"Version\":2,\"TicketSequenceId\":\"\"},\"Type\":" + event;
  };
  fake::DetectedObject program(u"C:\\mail.exe", "MZ");
  machine->Part<fake::KnownHosts>().addresses.emplace()["host.example"] = {"192.0.2.7"};

  const struct {
    const char* event;
    std::function<void()> happen;
    std::string record;
  } cases[] = {
      {"a detection in mail", [&] { Send(Detection(u"mc", u"C:\\mail.exe"), &program); },
       "0xb67ffa93" + header + " version=7" + verdict + md5 + " file_type_ex=156" + sha},
      {"in a download", [&] { Send(Detection(u"wm", u"http://a.example/b")); },
       "0x38273a6f" + header + " version=7" + verdict + " url=http://a.example/b"},
      {"in a web page", [&] { Send(Detection(u"httpscan", u"http://a.example/b")); },
       "0x38273a6f" + header + " version=7" + verdict + " url=http://a.example/b"},
      {"in a script", [&] { Send(Detection(u"sc", u"http://host.example/a.js[3]")); },
       "0xa913d145" + header + " version=9" + verdict +
           " url=http://host.example/a.js object_index=3 host_ip=3221225991"},
      {"by behaviour", [&] { Send(Detection(u"pdm", u"C:\\mail.exe"), &program); },
       "0x502008a8" + header + " version=6" + verdict + md5 + sha},
      {"a question about a download",
       [&] {
         auto question = Detection<tessel::cWebObjectAskAction>(u"wm", u"http://a.example/b");
         question.webAction = 0x20;
         question.webVerdict = 0x21;
         Send(question);
       },
       "0x38273a6f" + header + " version=7" + verdict + " url=http://a.example/b"},
      {"a network attack", [&] { Send(Attack({.version = 4, .v4 = 0xC0000201})); },
       "0x9062ce1a" + header +
           " version=6 verdict=Test.Attack proto=6 local_port=445 remote_ip=3221225985"},
      {"a task that fails",
       [&] {
         ChangeState(u"File_Monitoring", tessel::kTaskRunning);
         ChangeState(u"File_Monitoring", tessel::kTaskFailed);
       },
       "ErrorWatch version=4" + commonInfo +
           " error_info.error_type=4 error_info.error_detail=5"
           " error_info.error_info=File_Monitoring" +
           databases},
      {"a state of the product",
       [&] {
         productState->items = {};
         core.Signals().OnScheduledEvent(0xA30BC22A);
         core.Signals().OnProductStateChanged({{}, {}});
         productState->items = {"BasesOld"};
         core.Signals().OnProductStateChanged({{}, {}});
       },
       "ErrorWatch version=4" + commonInfo +
           " error_info.error_type=1 error_info.error_info=BasesOld" + databases},
      {"an error of the updater", [&] { Report(UpdaterReportKind::kResult, 0x0C, u"a.dat"); },
       "ErrorWatch version=4" + commonInfo +
           " error_info.error_type=5 error_info.error_system=98304012"
           " error_info.error_info=a.dat" +
           databases},
      {"an error of secure banking", [&] { statistics->SendOrvikError(3, 4); },
       "ErrorWatch version=4" + commonInfo +
           " error_info.error_type=6 error_info.error_system=3 error_info.error_detail=4" +
           databases},
      {"a crash",
       [&] {
         statistics->OnNewReport(u"C:\\a\\app.exe", u"a.dll", false,
                                 {fake::StoppedClock::kDefaultTime});
       },
       "0x43bd1e8b version=1" + commonInfo +
           " dump_info.dump_type=2 dump_info.root_index_file_name=C:\\bases"
           " dump_info.fault_process_name=app.exe dump_info.fault_module_name=a.dll"
           " dump_info.last_update_time=" +
           time + " dump_info.dump_create_time=" + time},
      {"feedback on an address",
       [&] { statistics->SendUrlFeedback(u"http://shop.example/", 1, 2, true); },
       "0xd02eec5e url=http://shop.example/ editAction=2 urlAction=1 inBases=1"},
      {"a page", [&] { statistics->PageNavigationEvent("Main"); },
       "0x6fa09683" + uiHeader + " items[0].page=Main items[0].time=" + time},
      {"a click", [&] { statistics->ClickEvent("Scan"); },
       "0x4bd546c1" + uiHeader + " items[0].click=Scan items[0].time=" + time},
      {"an alert",
       [&] {
         statistics->AlertEvent({"Threat", "Delete", {"a", "b"}});
       },
       "0xa32b72cd" + uiHeader +
           " items[0].text1=Threat items[0].text2=Delete items[0].items[0]=a"
           " items[0].items[1]=b items[0].time=" +
           time},
      {"a setting", [&] { statistics->SettingsChangeEvent("Updater: level", 1u, 2u); },
       "0x162e2299" + uiHeader +
           " items[0].name=Updater: level items[0].from=1 items[0].to=2 items[0].time=" + time},
      {"a notification", [&] { statistics->NotificationEvent({"News"}); },
       "0x5ee8d257" + uiHeader + " items[0].items[0]=News items[0].time=" + time},
      {"a record of the user interface",
       [&] { statistics->SendUiStatisticsRecord(UiRecord{"Main"}); }, "0xf2e613e2 window=Main"},
      {"a change of a task's settings",
       [&] {
         tessel::cCfg old, now;
         now.enabled = 1;
         core.Signals().OnProfileSettingsChanging("Updater", old, now);
       },
       "0x162e2299" + uiHeader +
           " items[0].name=Updater: enabled items[0].to=1 items[0].time=" + time},
      {"a message that was fetched", [&] { statistics->ContentDownloaded("news-1"); },
       message("1}")},
      {"a script in a message", [&] { statistics->JavaScriptEvent("news-1", "[7]"); },
       message("3,\"HtmlStatistics\":[7]}")},
      {"a button in a message", [&] { statistics->ButtonLinkInteractEvent("news-1", "buy"); },
       message("4,\"ActionButtonId\":\"buy\"}")},
  };
  Start();
  for (const auto& c : cases) {
    c.happen();
    EXPECT_THAT(TakeSent(), ElementsAre(c.record)) << c.event;
  }
  for (std::atomic<bool>* consent : {&user->takesPart, &user->hasAccepted}) {
    *consent = false;
    for (const auto& c : cases) {
      c.happen();
      EXPECT_THAT(TakeSent(), IsEmpty()) << c.event;
    }
    *consent = true;
  }
}

TEST_F(StatisticsLogicTest, GathersOnlyWhileTheUserTakesPart) {
  auto detection = Detection(u"mc", u"C:\\a.exe");
  Send(detection);
  EXPECT_THAT(core.tracer->Text(), HasSubstr("Statistics logic isn't initialized yet"));

  user->takesPart = false;
  Start();
  core.Get<fake::StatisticsSendPolicy>().GiveConsent();
  Send(detection);
  EXPECT_THAT(core.tracer->Text(), HasSubstr("Statistics gathering is disallowed"));
  EXPECT_TRUE(statistics->ContentDownloaded("a"));

  // The settings of the product tell that he has changed his mind.
  user->takesPart = true;
  tessel::cProfileBase profile;
  profile.name = u"Updater";
  Send(profile, nullptr, tessel::kTaskMessageClass, tessel::kProfileSettingsChanged);
  Send(detection);
  EXPECT_THAT(TakeSent(), IsEmpty());
  profile.name = u"Product";
  Send(profile, nullptr, tessel::kTaskMessageClass, tessel::kProfileSettingsChanged);
  Send(detection);
  EXPECT_THAT(TakeSent(), ElementsAre(HasSubstr("verdict=Test.File")));

  // So does the decision itself.
  user->Decide(false);
  EXPECT_TRUE(statistics->ContentDownloaded("a"));
  user->Decide(true);
  EXPECT_FALSE(statistics->ContentDownloaded("a"));

  // And one that was made before the start.
  user->takesPart = false;
  core.Signals().OnStartup(true);
  EXPECT_TRUE(statistics->ContentDownloaded("a"));
}

TEST_F(StatisticsLogicTest, ForgetsWhatItHasGatheredWhenTheUserTakesHisConsentBack) {
  Start(/*cacheAmount=*/2);
  statistics->ClickEvent("before");
  user->Decide(false);
  user->Decide(true);
  statistics->ClickEvent("after");
  EXPECT_THAT(TakeSent(), IsEmpty());
  core.Signals().OnStop();
  EXPECT_THAT(TakeSent(), ElementsAre(AllOf(HasSubstr("click=after"), Not(HasSubstr("before")))));
}

TEST_F(StatisticsLogicTest, GathersNothingBeforeTheAgreement) {
  user->hasAccepted = false;
  Start(/*cacheAmount=*/2);
  statistics->ClickEvent("before");
  EXPECT_TRUE(statistics->ContentDownloaded("a"));
  user->hasAccepted = true;
  core.Signals().OnEulaAccepted();
  statistics->ClickEvent("after");
  core.Signals().OnStop();
  EXPECT_THAT(TakeSent(), ElementsAre(AllOf(HasSubstr("click=after"), Not(HasSubstr("before")))));
}

TEST_F(StatisticsLogicTest, SendsNothingOfWhatWasOnItsWayWhenTheUserLeft) {
  Start();
  const auto leave = [this] { user->Decide(false); };
  const auto leaveAndReturn = [this] {
    user->Decide(false);
    user->Decide(true);
  };
  const auto resolver = qon::MakeObject<SlowResolver>();
  resolver->onQuestion = leave;
  core.Register<qon::IHostResolver>(resolver);
  Send(Detection(u"sc", u"http://host.example/a.js"));
  EXPECT_THAT(TakeSent(), IsEmpty());

  user->Decide(true);
  productState->onQuestion = leaveAndReturn;
  statistics->ContentDownloaded("a");
  productState->onQuestion = [] {};
  EXPECT_THAT(TakeSent(), IsEmpty());

  const auto transport = qon::GetInterface<qon::INamedStatisticsTransport>(core.Locator());
  core.Register<qon::INamedStatisticsTransport>(qon::MakeObject<BrokenTransport>());
  statistics->ContentDownloaded("a");
  core.Register(transport);
  leaveAndReturn();
  core.Signals().OnScheduledEvent(0x14F4F655);
  EXPECT_THAT(TakeSent(), IsEmpty());
}

TEST_F(StatisticsLogicTest, TellsAndTracesNoPasswordsInAddresses) {
  const std::u16string address = u"https://alice:hunter2@shop.example/cart";
  const auto narrow = qon::ToUtf8(address);
  Start();
  auto detection = Detection<tessel::cWebObjectAskAction>(u"wm", address);
  detection.webAction = 0x20;
  detection.webVerdict = 0x21;
  detection.referer = address;
  Send(detection);
  EXPECT_EQ(detection.referer, address);  // others read the message, too
  EXPECT_THAT(TakeSent(), ElementsAre(AllOf(HasSubstr("url=https://shop.example/cart"),
                                            HasSubstr("referer=https://shop.example/cart"))));
  fake::DetectedObject page(address, "<");
  Send(Detection(u"wm", u""), &page);
  statistics->SendUrlFeedback(address, 1, 2, true);
  statistics->ClickEvent(narrow);
  statistics->AlertEvent({narrow, "", {narrow}});
  statistics->SettingsChangeEvent("source", {}, address);
  Report(UpdaterReportKind::kResult, 0x0C, address);
  const auto sent = TakeSent();
  EXPECT_EQ(sent.size(), 6u);
  EXPECT_THAT(sent, Each(AllOf(HasSubstr("https://shop.example/cart"), Not(HasSubstr("hunter2")))));
  EXPECT_THAT(core.tracer->Text(), Not(HasSubstr("hunter2")));
}

TEST_F(StatisticsLogicTest, SkipsDetectionsThatTellNothingNew) {
  using tessel::cDetectObjectInfo;
  struct Case {
    const char* trace;  // of the rule that skips it; empty when it is sent
    const char16_t* taskType = u"mc";
    std::uint32_t messageClass = tessel::kImportantEventsClass;
    std::uint32_t detectStatus = 1, objectStatus = 2, flags = 0;
    const char16_t* name = u"C:\\a.exe";
    std::uint32_t id = 1;
  };
  const Case cases[] = {
      {""},
      {"Transport isn't ready for task type: ods", u"ods"},
      {"", u"mc", tessel::kTaskEventsClass},
      {"", u"mc", tessel::kObjectEventsClass, 1, 2, 0, u"C:\\a.exe", tessel::kObjectProcessed},
      {"Detect is skipped by msgClsId = 0xbfca8487", u"mc", tessel::kCriticalEventsClass},
      {"Detect is skipped by detect status = 5", u"mc", tessel::kImportantEventsClass, 5, 1},
      {"", u"mc", tessel::kImportantEventsClass, 5, 4},
      {"", u"mc", tessel::kImportantEventsClass, 6, 1},
      {"Detect is skipped as duplicate", u"mc", tessel::kImportantEventsClass, 1, 2,
       cDetectObjectInfo::kDuplicate},
      {"Object is skipped as sc-detected local script", u"sc", tessel::kImportantEventsClass, 1, 2,
       0, u"file:///C:/a.js"},
  };
  Start();
  for (const Case& c : cases) {
    core.tracer->Clear();
    auto event = Detection(c.taskType, c.name);
    event.m_nDetectStatus = c.detectStatus;
    event.m_nObjectStatus = c.objectStatus;
    event.m_nObjectFlags = c.flags;
    Send(event, nullptr, c.messageClass, c.id);
    EXPECT_EQ(TakeSent().size(), *c.trace ? 0u : 1u) << c.trace;
    EXPECT_THAT(core.tracer->Text(), HasSubstr(c.trace));
  }
}

TEST_F(StatisticsLogicTest, TellsOfQuestionsByWhatTheWebGuardHasDone) {
  const struct {
    std::uint32_t action, verdict, objectType;
    std::size_t sent;
  } cases[] = {
      {0x20, 0x21, 0, 1}, {0x10, 0x22, 0, 1}, {0x10, 0x21, 0, 0}, {0x20, 0x21, 0x10006, 0}};
  Start();
  for (const auto& c : cases) {
    auto question = Detection<tessel::cWebObjectAskAction>(u"httpscan", u"http://a.example/");
    question.webAction = c.action;
    question.webVerdict = c.verdict;
    question.m_nObjectType = c.objectType;
    question.m_nDetectType = 3;
    question.referer = u"http://b.example/";
    Send(question, nullptr, tessel::kCriticalEventsClass);
    const auto sent = TakeSent();
    EXPECT_EQ(sent.size(), c.sent);
    EXPECT_THAT(sent, Each(HasSubstr("referer=http://b.example/")));
  }
  Send(Detection<tessel::cAskObjectAction>(u"mc", u"C:\\a.exe"), nullptr,
       tessel::kCriticalEventsClass);
  EXPECT_THAT(TakeSent(), IsEmpty());
}

TEST_F(StatisticsLogicTest, SendsHardlyAnythingOfAttackersWithLongAddresses) {
  Start();
  Send(Attack({.version = 6, .v6 = {0x20, 1}}));
  EXPECT_THAT(TakeSent(), ElementsAre("0x9062ce1a hdr.os_version=7 hdr.os_sp=Service Pack 1 "
                                      "version=6"));
}

TEST_F(StatisticsLogicTest, TellsOfStatesOnceTheyHaveSettled) {
  productState->items = {"BasesOld", "TasksMalfunction", "ProtectionNotRunning"};
  Start();
  core.Signals().OnProductStateChanged({{}, {}});
  EXPECT_THAT(TakeSent(), IsEmpty());
  core.tasks.Finish("Protection", tessel::kTaskStarting);
  clock.Advance(300'000);
  EXPECT_THAT(TakeSent(), ElementsAre(HasSubstr("error_info.error_info=BasesOld")));

  productState->items = {"BasesOld", "TasksNotRunning"};
  core.tasks.Finish("Protection", tessel::kTaskFailed);
  core.Signals().OnProductStateChanged({{}, {}});
  core.Signals().OnProductStateChanged({{}, {}});
  EXPECT_THAT(TakeSent(), ElementsAre(HasSubstr("error_info.error_info=TasksNotRunning")));

  core.calls->Take();
  ChangeState(u"Protection", tessel::kTaskRunning);
  EXPECT_THAT(core.calls->Take(), ElementsAre("SetSimpleSchedule 0xa30bc22a 0 5"));
}

TEST_F(StatisticsLogicTest, KnowsTheDateOfTheDatabasesInUse) {
  Start();
  const auto dates = [this] {
    statistics->SendOrvikError(0, 0);
    const auto sent = core.Get<fake::StatisticsTransport>().Take();
    const auto error = sent.at(0).As<nyq::ProductErrorInfo>().error_info;
    return error.update_date_local + u'/' + error.update_date_server;
  };
  Report(UpdaterReportKind::kServerBasesDate, 0, u"3 May");
  Report(UpdaterReportKind::kInstalledBasesDate, 0, u"2 May");
  EXPECT_EQ(dates(), u"/3 May");
  Report(UpdaterReportKind::kFinished, 0);
  EXPECT_EQ(dates(), u"2 May/");
  Report(UpdaterReportKind::kInstalledBasesDate, 0, u"4 May");
  Report(UpdaterReportKind::kServerBasesDate, 0, u"5 May");
  Report(UpdaterReportKind::kFinished, 0);
  EXPECT_EQ(dates(), u"2 May/");
}

TEST_F(StatisticsLogicTest, TellsOfTheErrorsThatTheReceiversKnow) {
  Start();
  Report(UpdaterReportKind::kResult, 0x0D);
  EXPECT_THAT(core.tracer->Text(),
              HasSubstr("Updater error code (13) was not found in the set for sending"));
  Report(UpdaterReportKind::kFinished, 0x06, u"not told");
  EXPECT_THAT(TakeSent(),
              ElementsAre(AllOf(HasSubstr("error_system=2245787654"), Not(HasSubstr("not told")))));

  tessel::cProductSettings settings;
  settings.SendUpdaterErrorCodes = 0;
  core.Signals().OnSettingsChanged(settings, settings);
  Report(UpdaterReportKind::kFinished, 0x06);
  // A task that never ran has not failed, and an old crash may come from old databases.
  ChangeState(u"Updater", tessel::kTaskFailed);
  EXPECT_EQ(
      statistics->OnNewReport(u"a.exe", u"", true,
                              {fake::StoppedClock::kDefaultTime + qon::MakeTimeSpan(1, 1, 0, 0)}),
      qon::sFalse);
  EXPECT_THAT(TakeSent(), IsEmpty());
}

TEST_F(StatisticsLogicTest, CollectsTheUseOfTheUserInterface) {
  Start(2);
  statistics->ClickEvent("a");
  EXPECT_THAT(TakeSent(), IsEmpty());
  statistics->ClickEvent("b");
  EXPECT_THAT(TakeSent(),
              ElementsAre(AllOf(HasSubstr("items[0].click=a"), HasSubstr("items[1].click=b"))));
  statistics->ClickEvent("c");
  core.Signals().OnScheduledEvent(0x14F4F655);
  EXPECT_THAT(TakeSent(), ElementsAre(HasSubstr("items[0].click=c")));

  tessel::cProductSettings settings;
  settings.UIStatCacheAmount = 2;
  settings.BasesOldDays = 3;
  core.Signals().OnSettingsChanged(settings, settings);
  EXPECT_THAT(core.calls->Take(), IsEmpty());
  settings.UIStatFlushingTimeout = 60;
  core.Signals().OnSettingsChanged(settings, settings);
  EXPECT_THAT(core.calls->Take(), ElementsAre("SetSimpleSchedule 0x14f4f655 60 60"));

  statistics->PageNavigationEvent("a");
  core.Signals().OnStop();
  EXPECT_THAT(TakeSent(), ElementsAre(HasSubstr("items[0].page=a")));
  EXPECT_THAT(core.calls->Take(),
              ElementsAre("DeleteSchedule 0xa30bc22a", "DeleteSchedule 0x14f4f655"));
  EXPECT_TRUE(statistics->ContentDownloaded("a"));  // by an update that still runs
}

TEST_F(StatisticsLogicTest, TellsWhoeverListensOfClicks) {
  struct Listener final : qon::Object<IUiClickEvents> {
    std::vector<std::string> clicks;
    qon::result_t OnClick(const std::string& click) override {
      return clicks.push_back(click), qon::sOk;
    }
  };
  const auto listener = qon::MakeObject<Listener>();
  EXPECT_EQ(statistics->Subscribe(listener.Get()), qon::sOk);
  statistics->ClickEvent("Scan");
  EXPECT_THAT(listener->clicks, ElementsAre("Scan"));
  EXPECT_EQ(statistics->Unsubscribe(listener.Get()), qon::sOk);
  EXPECT_EQ(statistics->Unsubscribe(listener.Get()), qon::eNotFound);
}

TEST_F(StatisticsLogicTest, TellsWhatTheUserHasChangedButNoPasswords) {
  Start(100);
  tessel::cCfg old, now;
  old.m_settings = qon::anyptr_t(EngineSettings{1, u"secret", u"OFFICE\\secret"});
  now.m_settings = qon::anyptr_t(EngineSettings{2, u"secret too", u"OFFICE\\secret too"});
  now.enabled = 1;
  now.schedule.mode = tessel::ScheduleMode::kAutomatic;
  now.schedule.type = tessel::ScheduleType::kHours;
  now.schedule.hours = 5;
  now.runAs = u"user";
  core.Signals().OnProfileSettingsChanging("Updater", old, now);
  core.Signals().OnScheduledEvent(0x14F4F655);
  const auto sent = TakeSent();
  ASSERT_EQ(sent.size(), 1u);
  std::string rest = sent[0];
  for (const char* change :
       {"Updater: enabled items[0].to=1", "Updater: schedule_mode items[1].to=2", "Updater: runas",
        "Updater: smode", "Updater: settings.depth items[4].from=1 items[4].to=2",
        "Updater: settings.ProxyPassword", "Updater: settings.accountName"}) {
    const std::size_t found = rest.find(change);
    ASSERT_NE(found, rest.npos) << change << " in " << sent[0];
    rest.erase(0, found);
  }
  EXPECT_THAT(sent[0], Not(HasSubstr("secret")));
  EXPECT_THAT(core.tracer->Text(), Not(HasSubstr("secret")));
}

TEST_F(StatisticsLogicTest, StartsWithoutAScheduler) {
  EXPECT_EQ(core.Signals().OnObjectInitDone(), qon::sOk);
  Send(Detection(u"mc", u"C:\\a.exe"));
  EXPECT_THAT(core.tracer->Text(), HasSubstr("Statistics logic isn't initialized yet"));
}

}  // namespace
}  // namespace bl
