// What the host tells and asks the whole product while it works: about settings, tasks and
// questions to the user.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <thread>

#include "ferrin/src/bl_fe/testing/test_product.h"
#include "platform/tessel/legacy_bl_service.h"
#include "platform/tessel/messages.h"
#include "platform/tessel/records/alerts.h"
#include "platform/tessel/records/network_requests.h"
#include "platform/tessel/records/product_settings.h"
#include "platform/tessel/records/requests.h"
#include "platform/testing/clock.h"
#include "platform/windows/file_security.h"
#include "wud_platform/bl/interfaces/orvik.h"
#include "wud_platform/bl/interfaces/proxy_provider.h"
#include "wud_platform/bl/signal_hub.h"

namespace bl {
namespace {

using tessel::cProfileBase;
using ::testing::AllOf;
using ::testing::Contains;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::Not;
using ::testing::StartsWith;

class HostMessages : public ::testing::Test {
 protected:
  SignalHub& Signals() { return product.Core().Signals(); }
  tessel::ILegacyBlService& Legacy() { return *product.Core().GetBlService(); }

  std::vector<std::string> changes;  // of the settings, as the components hear of them
  TestProduct product;
};

using HostMessagesThreads = HostMessages;

TEST_F(HostMessages, KeepsPasswordsInAddressesOutOfTheTrace) {
  ASSERT_EQ(product.Load(), qon::sOk);
  product.SendStartup();
  const std::u16string address = u"https://alice:hunter2@shop.example/cart";
  tessel::cAntiPhishingLateAskAction late;
  late.m_sUrl = address;
  tessel::cWebObjectAskAction question;
  question.m_sObjectName = question.referer = address;
  product.tessel.Send(tessel::kPhishingClass, 0,
                      tessel::cAPhishExPhishingDetect{.url = address, .targetUrl = address});
  product.tessel.Send(tessel::kLatePhishingClass, tessel::kLatePhishingDetected, late);
  for (const qon::RecordRef record : {qon::RecordRef(late), qon::RecordRef(question)}) {
    product.tasks.AskAction(0, record.Type()->serid, record);
  }
  bool isAllowed = false;
  product.GetService<IPartnersScriptController>()->IsInjectionAllowed(address, isAllowed);
  // Users have sources of updates of their own.
  const ProxySettings proxy{.useProxy = true};
  product.GetService<IProxySettings>()->SetProxySettings(&proxy);
  product.Remove<qon::IProxyDetector>();
  tessel::cProxyAddressRequest source{.address = address};
  EXPECT_LT(product.tessel.Send(tessel::kNetDetectClass, tessel::kNetDetectProxyAddress,
                                qon::RecordRef(source)),
            0);
  EXPECT_THAT(product.tracer->Text(),
              AllOf(HasSubstr("//shop.example"), Not(HasSubstr("hunter2"))));
}

TEST_F(HostMessages, HandsFirstSettingsAndChangesOnApart) {
  ASSERT_EQ(product.Load(), qon::sOk);
  Signals().OnSettingsApplied.Connect([this](qon::RecordRef) { changes.push_back("first"); });
  Signals().OnSettingsChanged.Connect([this](qon::RecordRef old, qon::RecordRef now) {
    changes.push_back(std::to_string(old.As<tessel::cProductSettings>()->BasesOldDays) + " -> " +
                      std::to_string(now.As<tessel::cProductSettings>()->BasesOldDays));
  });
  tessel::cProductSettings settings;
  settings.BasesOldDays = 3;
  EXPECT_EQ(Legacy().SetSettings(settings), qon::sOk);
  EXPECT_THAT(changes, ElementsAre());  // nobody needs them yet
  product.SendStartup();
  settings.BasesOldDays = 4;
  EXPECT_EQ(Legacy().SetSettings(settings), qon::sOk);
  EXPECT_THAT(changes, ElementsAre("first", "3 -> 4"));
  EXPECT_EQ(Legacy().SetSettings(tessel::cBLBaseSettings()), qon::eInvalidArgument);
  tessel::cBLBaseSettings read;
  EXPECT_EQ(Legacy().GetSettings(read), qon::sOk);
  EXPECT_EQ(read.BasesOldDays, 4u);
}

// Only one of the two settings that the host's service control hears of is about the service's
// start: the other must never keep protection from starting with the machine.
TEST_F(HostMessages, LeavesTheStartOfTheServiceToItsOwnSetting) {
  ASSERT_EQ(product.Load(), qon::sOk);
  product.SendStartup();
  product.calls->Take();
  tessel::cProductSettings settings;
  for (const std::uint32_t value : {1, 0}) {
    settings.AllowServiceStop = value;
    EXPECT_EQ(Legacy().SetSettings(settings), qon::sOk);
  }
  EXPECT_THAT(product.calls->Take(), AllOf(Contains("AllowStop 1"), Contains("AllowStop 0"),
                                           Not(Contains(StartsWith("SetAutostart")))));
}

TEST_F(HostMessages, SaysWhetherTheServiceMayBeStoppedOnceTheHostListens) {
  fake::StoppedClock clock;
  ASSERT_EQ(product.Load(), qon::sOk);
  product.SendStartup();
  const auto control = qon::GetInterface<qon::IServiceControl>(product.Locator());
  product.Remove<qon::IServiceControl>();
  tessel::cProductSettings settings;
  settings.AllowServiceStop = 1;
  Legacy().SetSettings(settings);
  product.Register(control);
  clock.Advance(1000);
  EXPECT_THAT(product.calls->Take(), Contains("AllowStop 1"));
  product.Unload();
}

// Two listeners, the first of which changes the settings while it is told of a change.
TEST_F(HostMessages, TellsEverybodyOfSettingsInTheirOrder) {
  ASSERT_EQ(product.Load(), qon::sOk);
  tessel::cProductSettings settings;
  Signals().OnSettingsApplied.Connect([&](qon::RecordRef) {
    settings.BasesOldDays = 4;
    Legacy().SetSettings(settings);
  });
  Signals().OnSettingsApplied.Connect([this](qon::RecordRef) { changes.push_back("first"); });
  const auto days = [](qon::RecordRef record) {
    return record.As<tessel::cProductSettings>()->BasesOldDays;
  };
  Signals().OnSettingsChanged.Connect([&](qon::RecordRef, qon::RecordRef now) {
    settings.BasesOldDays = 5;
    if (days(now) == 4) Legacy().SetSettings(settings);
  });
  Signals().OnSettingsChanged.Connect([&](qon::RecordRef old, qon::RecordRef now) {
    changes.push_back(std::to_string(days(old)) + " -> " + std::to_string(days(now)));
  });
  product.SendStartup();
  EXPECT_THAT(changes, ElementsAre("first", "7 -> 4", "4 -> 5"));
}

TEST_F(HostMessagesThreads, TellsTheLatestSettingsLast) {
  ASSERT_EQ(product.Load(), qon::sOk);
  product.SendStartup();
  std::atomic<std::uint32_t> told{0};
  Signals().OnSettingsChanged.Connect([&](qon::RecordRef, qon::RecordRef now) {
    told = now.As<tessel::cProductSettings>()->BasesOldDays;
  });
  const auto change = [this](std::uint32_t first) {
    tessel::cProductSettings settings;
    for (std::uint32_t i = 0; i < 200; ++i) {
      settings.BasesOldDays = first + i;
      Legacy().SetSettings(settings);
    }
  };
  std::thread other(change, 1000);
  change(2000);
  other.join();
  tessel::cProductSettings stored;
  Legacy().GetSettings(stored);
  EXPECT_EQ(told, stored.BasesOldDays);
}

TEST_F(HostMessages, LetsComponentsStopScheduledTasks) {
  ASSERT_EQ(product.Load(), qon::sOk);
  cProfileBase task;
  task.name = u"Scan_Quick";
  task.type = u"ods";
  const auto ask = [&] {
    return Legacy().AskAction(&task, tessel::kPreprocessScheduledEvent, {}, nullptr, nullptr);
  };
  EXPECT_EQ(ask(), qon::eCancelled);
  EXPECT_THAT(product.tracer->Text(), HasSubstr("Not started up yet. Cancel task Scan_Quick"));
  product.SendStartup();
  EXPECT_EQ(ask(), qon::sOk);
  Signals().OnScheduledTaskStart.Connect([](const cProfileBase&, qon::RecordRef) { return false; });
  EXPECT_EQ(ask(), qon::eCancelled);
  EXPECT_THAT(product.tracer->Text(), HasSubstr("Task type ods, name Scan_Quick cancelled by BL"));
  EXPECT_EQ(Legacy().AskAction(&task, 0x160D01, {}, nullptr, nullptr), eNotHandled);
  EXPECT_THAT(product.tracer->Text(), HasSubstr("UNKNOWN for Scan_Quick received"));
}

TEST_F(HostMessages, DecidesOnTasksForTheProductAndNotForItsUser) {
  ASSERT_EQ(product.Load(), qon::sOk);
  const auto user = *windows::ConvertStringSidToSid(u"S-1-5-21-1");
  ASSERT_TRUE(windows::ImpersonateLoggedOnUser(windows::Token{.user = user}));
  windows::Sid asked;
  Signals().OnTaskStart.Connect([&](const cProfileBase&, qon::RecordRef) {
    asked = windows::GetThreadUser();
    return qon::eNotReady;
  });
  cProfileBase task;
  EXPECT_EQ(Legacy().AskAction(&task, tessel::kPreprocessStartTask, {}, nullptr, nullptr),
            qon::eNotReady);
  EXPECT_NE(asked, user);
  EXPECT_EQ(windows::GetThreadUser(), user);
  windows::RevertToSelf();
}

TEST_F(HostMessages, FindsProgramsThatMustNotBeDisturbed) {
  ASSERT_EQ(product.Load(), qon::sOk);
  cProfileBase task;
  tessel::cSleepingModeRequest request;
  request.entries = {{.check = 0, .imagePattern = u"*"},
                     {.check = 1, .imagePattern = u"GAME?.exe"}};
  const auto ask = [&] {
    return Legacy().AskAction(&task, tessel::kPreprocessSleepingMode, request, nullptr, nullptr);
  };
  EXPECT_EQ(ask(), qon::eNotReady);
  product.SendStartup();
  EXPECT_EQ(ask(), qon::eNotFound);
  product.machine->processes.push_back({.id = 77, .imagePath = u"C:\\Games\\game1.exe"});
  EXPECT_EQ(ask(), 1);  // it has just been started
  EXPECT_EQ(ask(), 0);
  EXPECT_EQ(request.entries[0].running, 0u);
  EXPECT_EQ(Legacy().AskAction(&task, tessel::kPreprocessSleepingMode, {}, nullptr, nullptr),
            qon::eInvalidArgument);
}

// How a question to the user is routed, by what the components answer.
struct AlertCase {
  std::optional<qon::result_t> legacyAnswer;
  std::optional<bool> show;
  bool hasAutomaticAnswer;
  qon::result_t result;
  std::uint32_t wait;  // 9: not written
};

TEST_F(HostMessages, RoutesQuestionsToTheUser) {
  const AlertCase cases[] = {
      {{}, {}, false, eNotHandled, 1},     // nobody minds: the user is asked
      {0, {}, false, 0, 9},                // answered before anybody looks at it
      {{}, false, true, 1, 9},             // hidden, with an answer
      {{}, false, false, eNotHandled, 1},  // hidden, but nobody has an answer
      {{}, true, true, eNotHandled, 1},
  };
  for (const AlertCase& c : cases) {
    ASSERT_EQ(product.Load(), qon::sOk);
    if (c.legacyAnswer) {
      Signals().LegacyAskAction.Connect(
          [&](std::uint32_t, qon::RecordRef) { return *c.legacyAnswer; });
    }
    if (c.show) {
      Signals().ShouldShowAlert.Connect([&](std::uint32_t, qon::RecordRef) { return c.show; });
    }
    Signals().AutomaticAnswer.Connect(
        [&](std::uint32_t, qon::RecordRef) { return c.hasAutomaticAnswer; });
    Signals().AlertCustomization.Connect(
        [](qon::RecordRef, std::uint32_t, std::uint64_t* userInterface, bool* wait) {
          *userInterface = 77;
          *wait = true;
        });
    std::uint64_t userInterface = 9;
    std::uint32_t wait = 9;
    tessel::cServiceRestartQuestion question;  // no component answers it by itself
    EXPECT_EQ(Legacy().AskAction(nullptr, 5, question, &userInterface, &wait), c.result);
    EXPECT_EQ(wait, c.wait);
    EXPECT_EQ(userInterface, c.wait == 1 ? 77u : 9u);
    product.Unload();
  }
}

TEST_F(HostMessages, TellsOfEachChangeOfATaskAndOfItsEnd) {
  ASSERT_EQ(product.Load(), qon::sOk);
  std::vector<std::u16string> changed, finished;
  Signals().OnTaskStateChanged.Connect([&](const cProfileBase& p) { changed.push_back(p.name); });
  Signals().OnTaskFinished.Connect([&](const cProfileBase& p) { finished.push_back(p.name); });
  cProfileBase task;
  for (const char16_t* name : {u"Product", u"Scan_Quick"}) {
    task.name = name;
    for (const std::uint32_t state : {tessel::kTaskRunning, tessel::kTaskCompleted}) {
      task.state = state;
      product.tessel.Send(tessel::kTaskMessageClass, tessel::kTaskStateChanged,
                          qon::RecordRef(task));
    }
  }
  product.tessel.Send(tessel::kTaskMessageClass, tessel::kTaskStateChanged);  // without its record
  EXPECT_THAT(changed, ElementsAre(u"Product", u"Product", u"Scan_Quick", u"Scan_Quick"));
  EXPECT_THAT(finished, ElementsAre(u"Product", u"Scan_Quick"));
}

TEST_F(HostMessages, MergesListFilesIntoTheSettingsOfNewTasks) {
  ASSERT_EQ(product.Load(), qon::sOk);
  product.environment->Set(u"Data", u"C:\\Data");
  const auto write = [&](const char16_t* path, std::u16string_view text) {
    product.drives.Write(path, {reinterpret_cast<const char*>(text.data()), 2 * text.size()});
  };
  write(u"C:\\Data\\asbl1.dat", u"1 100 gamma\r\n0 50 beta\r\nno number\r\n");
  write(u"C:\\Data\\asbl2.dat", u"-5 7 beta");
  // Whoever is logged on may add files there. These are no lists of the maker's.
  const char16_t* const kTheirs[] = {u"C:\\Data\\asbl3.dat", u"C:\\Data\\asol.dat",
                                     u"C:\\Data\\mask_list.dat"};
  for (const char16_t* path : kTheirs) {
    write(path, u"1 1 theirs");
    windows::SetFileOwner(path, *windows::ConvertStringSidToSid(u"S-1-5-21-7"));
  }
  tessel::cAntiSpamSettings settings;
  settings.blackList = {{.value = 9, .text = u"gamma"}, {.text = u"alpha"}, {.text = u"alpha"}};
  Legacy().CustomizeSettings("Anti_Spam", settings, 0, tessel::kSettingsDefaults, nullptr);
  std::vector<std::u16string> texts;
  for (const auto& address : settings.blackList) texts.push_back(address.text);
  EXPECT_THAT(texts, ElementsAre(u"alpha", u"beta", u"gamma"));
  EXPECT_EQ(settings.blackList[1].value, 0u);
  EXPECT_EQ(settings.blackList[1].weight, 50u);
  EXPECT_EQ(settings.blackList[2].value, 9u);  // the settings' own entry stays
  EXPECT_TRUE(settings.whiteList.empty());
  tessel::cMailMonitoringSettings mail;
  Legacy().CustomizeSettings("Mail_Monitoring", mail, 0, tessel::kSettingsDefaults, nullptr);
  EXPECT_TRUE(mail.masks.empty());

  tessel::cVulnerabilitiesScanSettings scan;
  Legacy().CustomizeSettings("ohv_scan_vulnerabilities", scan, 0, tessel::kSettingsDefaults,
                             nullptr);
  ASSERT_EQ(scan.scripts.size(), 90u);
  EXPECT_EQ(scan.scripts[64].name, u"bt.ohv");
}

TEST_F(HostMessages, GivesTheHostItsObjectsByName) {
  ASSERT_EQ(product.Load(), qon::sOk);
  tessel::Object* object = nullptr;
  EXPECT_EQ(Legacy().GetProductService("ProductServices", &object), qon::sOk);
  EXPECT_NE(object, nullptr);
  EXPECT_EQ(Legacy().GetProductService("quarantine", &object), qon::eUnexpected);
  EXPECT_EQ(Legacy().GetProductService("productservices", &object), eNotHandled);
}

}  // namespace
}  // namespace bl
