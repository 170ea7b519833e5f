// The life cycle of the whole product, driven as the host drives it.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <latch>
#include <thread>

#include "ferrin/src/bl_fe/testing/test_product.h"
#include "platform/product/application_info.h"
#include "platform/qon/service_hooks.h"
#include "platform/tessel/legacy_bl_service.h"
#include "platform/tessel/messages.h"
#include "platform/tessel/records/product_settings.h"
#include "platform/tessel/records/requests.h"
#include "platform/testing/clock.h"
#include "platform/testing/settings.h"
#include "platform/testing/system_info.h"
#include "platform/windows/security.h"
#include "qon/datetime.h"
#include "wud_platform/bl/interfaces/bl_service.h"
#include "wud_platform/bl/interfaces/ui_load_control.h"
#include "wud_platform/bl/logic_environment.h"
#include "wud_platform/bl/product_sync_data.h"
#include "wud_platform/bl/signal_hub.h"
#include "wud_platform/bl/thread_pool.h"
#include "wud_platform/src/bl_lib/exports.h"
#include "wud_platform/src/bl_lib/plugin_entry.h"

namespace bl {
namespace {

using tessel::cProfileBase;
using ::testing::AllOf;
using ::testing::Contains;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::Not;
using ::testing::StartsWith;

constexpr qon::result_t kNotNow = qon::eUnspecified;

class LifeCycle : public ::testing::Test {
 protected:
  SignalHub& Signals() { return product.Core().Signals(); }
  IBlService& Service() { return *(m_service = product.Core().GetStateProvider()); }
  tessel::ILegacyBlService& Legacy() { return *product.Core().GetBlService(); }

  void SetInitMode(std::uint32_t mode) {
    ProductSyncDataAccessor data(&product.Core(), true);
    data.GetData().GetStateData().Set(&tessel::cProductSettings::InitMode, mode);
  }
  // Notes each step of the start and the stop as it is told to the components.
  void ListenToSteps() {
    const auto note = [this](const char* step) { return [this, step] { steps.push_back(step); }; };
    Signals().OnPostMigrate.Connect(note("migrated"));
    Signals().OnPostOsUpgrade.Connect(note("new system"));
    Signals().OnStartupFinished.Connect(note("finished"));
    Signals().OnAnnounceStop.Connect(note("announced"));
    Signals().OnStop.Connect(note("stop"));
    Signals().OnStartup.Connect(
        [this](bool first) { steps.push_back(first ? "first start" : "start"); });
    Signals().OnPostInstall.Connect([this](PostInstallReason reason) {
      steps.push_back("installed " + std::to_string(static_cast<int>(reason)));
    });
  }

  std::vector<std::string> steps;  // the product still notes its stop when it goes
  TestProduct product;

 private:
  qon::objptr_t<IBlService> m_service;
};

using LifeCycleThreads = LifeCycle;

TEST_F(LifeCycle, StartsStopsAndLeavesNothing) {
  const int before = qon::g_objectCount;
  for (int round = 0; round < 3; ++round) {
    ASSERT_EQ(product.Load(), qon::sOk) << product.tracer->Text();
    steps.clear();
    ListenToSteps();
    EXPECT_EQ(qonCanUnloadModule(), 1);
    EXPECT_EQ(product.SendStartup(), qon::sOk);
    EXPECT_EQ(product.SendStartup(), qon::eAlreadyDone);
    product.tessel.Send(tessel::kLifeCycleClass, tessel::kStartUpFinished);
    product.SendPrepareToStop();
    EXPECT_EQ(product.SendStartup(), 3);
    product.SendPrepareToStop();  // a second one does nothing
    EXPECT_THAT(steps,
                ElementsAre(round == 0 ? "first start" : "start", "finished", "announced", "stop"));
    product.Unload();
    EXPECT_EQ(qon::g_objectCount, before);
  }
}

TEST_F(LifeCycle, KnowsTheFirstStartAndOneAfterARestartOfTheMachine) {
  const struct {
    std::uint64_t secondsSinceLastStart;
    StartKind kind;
  } cases[] = {{0, StartKind::kFirstSinceInstall},
               {1, StartKind::kOrdinary},
               {1'000'000'000, StartKind::kAfterReboot}};  // longer ago than the machine runs
  fake::StoppedClock clock;
  std::uint64_t now = fake::StoppedClock::kDefaultTime;
  for (const auto& c : cases) {
    clock.SetTime(now += c.secondsSinceLastStart * 10'000'000);
    ASSERT_EQ(product.Load(), qon::sOk);
    EXPECT_EQ(Service().GetStartKind(), c.kind) << c.secondsSinceLastStart;
    product.Unload();
  }
}

// Its clock begins in the same year each time, until the network tells the right one.
TEST_F(LifeCycle, KnowsRestartsOfAMachineThatForgetsTheTime) {
  constexpr std::uint64_t kMinute = 600'000'000;
  constexpr std::uint64_t kWrong = fake::StoppedClock::kDefaultTime, kRight = 2 * kWrong;
  const struct {
    std::uint64_t now;
    StartKind kind;
  } cases[] = {{kWrong, StartKind::kFirstSinceInstall},
               {kRight + kMinute, StartKind::kOrdinary},
               {kWrong, StartKind::kAfterReboot},
               {kWrong, StartKind::kAfterReboot}};
  fake::StoppedClock clock;
  for (const auto& c : cases) {
    clock.SetTime(c.now);
    ASSERT_EQ(product.Load(), qon::sOk);
    EXPECT_EQ(Service().GetStartKind(), c.kind);
    clock.Advance(60'000);
    clock.SetTime(kRight + kMinute);
    product.tessel.Send(tessel::kSystemTimeClass, tessel::kSystemTimeChanged);
    product.Unload();
  }
}

TEST_F(LifeCycle, TakesTheFirstStepsThatItsInitModeAsksFor) {
  using namespace tessel;
  const struct {
    std::uint32_t mode;
    const char* silent;
    std::vector<std::string> steps;
  } cases[] = {
      {BL_INITMODE_INIT, "", {"installed 0"}},
      {BL_INITMODE_INIT | BL_INITMODE_UPGRADE, "", {"installed 1"}},
      {BL_INITMODE_INIT | BL_INITMODE_REBOOTONLY, "", {"installed 1"}},
      {BL_INITMODE_INIT | BL_INITMODE_UPGRADE, "1", {"installed 3"}},
      {BL_INITMODE_INIT | BL_INITMODE_OSUPGRADE, "", {"new system"}},
  };
  ASSERT_EQ(product.Load(), qon::sOk);
  ListenToSteps();
  for (const auto& c : cases) {
    steps.clear();
    SetInitMode(c.mode);
    product.environment->Set(u"IsInstalledBySilentUpdate", qon::FromUtf8(c.silent));
    EXPECT_TRUE(Service().IsInstallMode());
    EXPECT_EQ(product.SendStartup(), kNotNow);
    EXPECT_EQ(steps, c.steps) << c.mode;
  }
  EXPECT_THAT(product.tracer->Text(), HasSubstr("startup interrupted (install mode 0x00000201)"));
  SetInitMode(0);
  product.Get<fake::SystemInfo>().isOsExchanged = true;
  EXPECT_EQ(product.SendStartup(), kNotNow);
  product.Get<fake::SystemInfo>().isOsExchanged = false;
  EXPECT_EQ(product.SendStartup(), qon::sOk);
}

struct Migration final : qon::Object<qon::IMigrationService> {
  qon::result_t IsMigrated() override { return isOver ? qon::sFalse : qon::sOk; }
  qon::result_t OnMigrated() override { return qon::sOk; }
  qon::result_t Complete() override { return isOver = true, qon::sOk; }
  bool isOver = false;
};

TEST_F(LifeCycle, EndsAMigrationOfTheHost) {
  const auto migration = qon::MakeObject<Migration>();
  product.Register<qon::IMigrationService>(migration);
  ASSERT_EQ(product.Load(), qon::sOk);
  ListenToSteps();
  EXPECT_EQ(product.SendStartup(), qon::sOk);
  EXPECT_THAT(steps, ElementsAre("migrated", "first start"));
  EXPECT_TRUE(migration->isOver);
}

TEST_F(LifeCycle, StartsTheDelayedWorkWhenBothSidesAreReady) {
  for (const bool eventComesFirst : {true, false}) {
    ASSERT_EQ(product.Load(), qon::sOk);
    std::atomic<int> fired{0};
    Signals().OnStartupDelayed.Connect([&] { ++fired; });
    if (eventComesFirst) {
      Service().OnStartupDelayedEvent();
      product.WaitForTasks();
      EXPECT_EQ(fired, 0);
    }
    product.SendStartup();
    if (!eventComesFirst) Service().OnStartupDelayedEvent();
    product.WaitForTasks();
    EXPECT_EQ(fired, 1);
    product.Unload();
  }
}

TEST_F(LifeCycleThreads, StopsWhileATaskAsksForTheDelayedWork) {
  ASSERT_EQ(product.Load(), qon::sOk);
  product.SendStartup();
  const auto service = product.Core().GetStateProvider();
  std::latch stopping{1};
  RunAsync(&product.Core(), [&] {
    stopping.wait();
    service->OnStartupDelayedEvent();
  });
  // The stop waits for the task from here on.
  Signals().OnStop.Connect([&] { stopping.count_down(); });
  product.SendPrepareToStop();
}

TEST_F(LifeCycle, AlwaysCompletesItsStop) {
  ASSERT_EQ(product.Load(), qon::sOk);
  product.SendStartup();
  Signals().OnAnnounceStop.Connect([] { throw std::runtime_error("a component fails"); });
  Signals().OnStop.Connect([] { throw 5; });
  product.Remove<qon::IDiagnosticsSwitches>();  // nothing tells whether to watch the stop
  product.SendPrepareToStop();
  EXPECT_THAT(product.tracer->Text(), HasSubstr("Releasing all logics done."));
  EXPECT_THAT(product.tracer->Text(), HasSubstr("prepare_to_stop done"));
  product.Unload();
  EXPECT_EQ(qonCanUnloadModule(), 0);
}

struct ThrowingHost final : qon::Object<qon::IServiceControl, qon::IStopObserver> {
  qon::result_t OnStopBegins() override { throw std::runtime_error("the host fails"); }
  qon::result_t OnComponentsReleased() override { throw std::runtime_error("and again"); }
};

TEST_F(LifeCycle, LeavesNothingBehindWhenTheHostFailsDuringTheStop) {
  const auto host = qon::MakeObject<ThrowingHost>();
  product.Register<qon::IServiceControl>(host);
  product.Register<qon::IStopObserver>(host);
  ASSERT_EQ(product.Load(), qon::sOk);
  ListenToSteps();
  const auto sink =
      qon::query_interface_cast<qon::IServiceSettingsSink>(product.Core().GetStateProvider());
  product.SendPrepareToStop();
  EXPECT_THAT(steps, ElementsAre("announced", "stop"));
  EXPECT_EQ(product.Get<fake::Settings>().Unregister(sink.Get()),
            qon::eNotFound);  // it is gone already
}

TEST_F(LifeCycle, FillsTemplatesWithTheFactsThatCanBeHad) {
  ASSERT_EQ(product.Load(), qon::sOk);
  product.environment->Set(u"ProductName", u"A b");
  product.Remove<::product::IApplicationId>();
  std::u16string text = u"http://x/<ProductName>?<ApplicationID>&<Other>";
  EXPECT_EQ(Service().ExpandParameters(text), qon::sOk);
  EXPECT_EQ(text, u"http://x/A%20b?<ApplicationID>&<Other>");
}

TEST_F(LifeCycle, AnswersComponentsThatAskAfterTheEnd) {
  ASSERT_EQ(product.Load(), qon::sOk);
  SetInitMode(tessel::BL_INITMODE_INIT);
  const auto service = product.Core().GetStateProvider();
  EXPECT_TRUE(service->IsInstallMode());
  product.Unload();
  EXPECT_FALSE(service->IsInstallMode());
}

// It would call what has gone with the component, once that is released.
TEST_F(LifeCycle, TheHostTellsNothingToComponentsThatAreKeptLonger) {
  ASSERT_EQ(product.Load(), qon::sOk);
  const auto kept = product.Core().GetService<IUiLoadControl>();
  product.Unload();
  ASSERT_TRUE(kept);
  for (const std::uint32_t heard : {tessel::kLifeCycleClass, tessel::kMachineEventsClass}) {
    EXPECT_EQ(product.tessel.CountReceivers(heard), 0u);
  }
}

TEST_F(LifeCycle, EndsWhileThreadsStillCall) {
  ASSERT_EQ(product.Load(), qon::sOk);
  const auto call = [](std::function<void()> action) {
    return std::thread([action = std::move(action)] {
      for (int i = 0; i < 200; ++i) action();
    });
  };
  std::thread threads[] = {
      call([this] { product.SendStartup(); }),
      call([this] {
        cProfileBase task;
        task.state = tessel::kTaskFailed;
        product.tessel.Send(tessel::kTaskMessageClass, tessel::kTaskStateChanged,
                            qon::RecordRef(task));
      }),
      call([this] {
        cProfileBase task;
        Legacy().AskAction(&task, tessel::kPreprocessScheduledEvent, {}, nullptr, nullptr);
      }),
      call([this] { Legacy().SetSettings(tessel::cProductSettings()); }),
  };
  product.SendPrepareToStop();
  product.tessel.Send(tessel::kLifeCycleClass, tessel::kDeinitialise);
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(Legacy().SetSettings(tessel::cProductSettings()), qon::eUnexpected);
  product.Unload();
  EXPECT_EQ(qonCanUnloadModule(), qon::sOk);
}

TEST_F(LifeCycle, EndsInOrderWhenAComponentCannotBeMade) {
  product.Remove<qon::IThreadPoolFactory>();
  EXPECT_LT(product.Load(), 0);
  EXPECT_THAT(product.tracer->Text(), HasSubstr("Failed to create logic ThreadPool (clsid "));
  EXPECT_THAT(product.tracer->Text(), HasSubstr("Can't init product logic: "));
  product.Unload();
  EXPECT_THAT(product.tracer->Text(), HasSubstr("Releasing all logics done."));
  EXPECT_EQ(qonCanUnloadModule(), qon::sOk);
}

TEST_F(LifeCycle, FailsWithoutTheHostsObjects) {
  product.tessel.Attach(&TesselPluginEntry);
  const auto core = product.tessel.Root().CreateObject(BlCore::kClassId);
  EXPECT_EQ(core->Init(), qon::eUnknownException);
  core->Close();
}

TEST_F(LifeCycle, HandsFirstSettingsAndChangesOnApart) {
  ASSERT_EQ(product.Load(), qon::sOk);
  Signals().OnSettingsApplied.Connect([this](qon::RecordRef) { steps.push_back("first"); });
  Signals().OnSettingsChanged.Connect([this](qon::RecordRef old, qon::RecordRef now) {
    steps.push_back(std::to_string(old.As<tessel::cProductSettings>()->BasesOldDays) + " -> " +
                    std::to_string(now.As<tessel::cProductSettings>()->BasesOldDays));
  });
  tessel::cProductSettings settings;
  settings.BasesOldDays = 3;
  EXPECT_EQ(Legacy().SetSettings(settings), qon::sOk);
  EXPECT_THAT(steps, ElementsAre());  // nobody needs them yet
  product.SendStartup();
  settings.BasesOldDays = 4;
  EXPECT_EQ(Legacy().SetSettings(settings), qon::sOk);
  EXPECT_THAT(steps, ElementsAre("first", "3 -> 4"));
  EXPECT_EQ(Legacy().SetSettings(tessel::cBLBaseSettings()), qon::eInvalidArgument);
  tessel::cBLBaseSettings read;
  EXPECT_EQ(Legacy().GetSettings(read), qon::sOk);
  EXPECT_EQ(read.BasesOldDays, 4u);
}

// Only one of the two settings that the host's service control hears of is about the service's
// start: the other must never keep protection from starting with the machine.
TEST_F(LifeCycle, LeavesTheStartOfTheServiceToItsOwnSetting) {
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

// Two listeners, the first of which changes the settings while it is told of a change.
TEST_F(LifeCycle, TellsEverybodyOfSettingsInTheirOrder) {
  ASSERT_EQ(product.Load(), qon::sOk);
  tessel::cProductSettings settings;
  Signals().OnSettingsApplied.Connect([&](qon::RecordRef) {
    settings.BasesOldDays = 4;
    Legacy().SetSettings(settings);
  });
  Signals().OnSettingsApplied.Connect([this](qon::RecordRef) { steps.push_back("first"); });
  const auto days = [](qon::RecordRef record) {
    return record.As<tessel::cProductSettings>()->BasesOldDays;
  };
  Signals().OnSettingsChanged.Connect([&](qon::RecordRef, qon::RecordRef now) {
    settings.BasesOldDays = 5;
    if (days(now) == 4) Legacy().SetSettings(settings);
  });
  Signals().OnSettingsChanged.Connect([&](qon::RecordRef old, qon::RecordRef now) {
    steps.push_back(std::to_string(days(old)) + " -> " + std::to_string(days(now)));
  });
  product.SendStartup();
  EXPECT_THAT(steps, ElementsAre("first", "7 -> 4", "4 -> 5"));
}

TEST_F(LifeCycleThreads, TellsTheLatestSettingsLast) {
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

TEST_F(LifeCycle, LetsComponentsStopScheduledTasks) {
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

TEST_F(LifeCycle, MakesUpForScansThatWereMissedWhileItWasOff) {
  fake::StoppedClock clock;
  ASSERT_EQ(product.Load(), qon::sOk);
  tessel::cTaskSchedule weekly;
  weekly.mode = tessel::ScheduleMode::kTimetable;
  weekly.days = 7;
  weekly.firstRun = qon::FileTimeToUnixSeconds(qon::GetCurrentUtcTime()) + 60;
  product.tasks.SetProfileInfo("Scan_My_Computer", weekly);
  weekly.runMissed = 1;
  product.tasks.SetProfileInfo("Scan_Critical_Areas", weekly);
  product.Unload();
  clock.Advance(3'600'000);
  ASSERT_EQ(product.Load(), qon::sOk);
  clock.Advance(1000);  // they are due before the start
  EXPECT_EQ(product.tasks.Start(), qon::sOk);
  EXPECT_EQ(product.tasks.State("Scan_Critical_Areas"), tessel::kTaskNeverRan);
  Service().OnStartupDelayedEvent();
  product.WaitForTasks();
  EXPECT_EQ(product.tasks.State("Scan_Critical_Areas"), tessel::kTaskRunning);
  EXPECT_EQ(product.tasks.State("Scan_My_Computer"), tessel::kTaskNeverRan);
}

TEST_F(LifeCycle, DecidesOnTasksForTheProductAndNotForItsUser) {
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

TEST_F(LifeCycle, FindsProgramsThatMustNotBeDisturbed) {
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

TEST_F(LifeCycle, RoutesQuestionsToTheUser) {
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

TEST_F(LifeCycle, ReportsATaskThatBeginsToFailOnce) {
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

TEST_F(LifeCycle, MergesListFilesIntoTheSettingsOfNewTasks) {
  ASSERT_EQ(product.Load(), qon::sOk);
  product.environment->Set(u"Data", u"C:\\Data");
  const auto write = [&](const char16_t* path, std::u16string_view text) {
    product.drives.Write(path, {reinterpret_cast<const char*>(text.data()), 2 * text.size()});
  };
  write(u"C:\\Data\\asbl1.dat", u"1 100 gamma\r\n0 50 beta\r\nno number\r\n");
  write(u"C:\\Data\\asbl2.dat", u"-5 7 beta");
  tessel::cAntiSpamSettings settings;
  settings.blackList = {{.value = 9, .text = u"gamma"}, {.text = u"alpha"}, {.text = u"alpha"}};
  Legacy().CustomizeSettings("Anti_Spam", settings, 0, tessel::kSettingsDefaults, nullptr);
  std::vector<std::u16string> texts;
  for (const auto& address : settings.blackList) texts.push_back(address.text);
  EXPECT_THAT(texts, ElementsAre(u"alpha", u"beta", u"gamma"));
  EXPECT_EQ(settings.blackList[1].value, 0u);
  EXPECT_EQ(settings.blackList[1].weight, 50u);
  EXPECT_EQ(settings.blackList[2].value, 9u);  // the settings' own entry stays

  tessel::cVulnerabilitiesScanSettings scan;
  Legacy().CustomizeSettings("ohv_scan_vulnerabilities", scan, 0, tessel::kSettingsDefaults,
                             nullptr);
  ASSERT_EQ(scan.scripts.size(), 90u);
  EXPECT_EQ(scan.scripts[64].name, u"bt.ohv");
}

TEST_F(LifeCycle, GivesTheHostItsObjectsByName) {
  ASSERT_EQ(product.Load(), qon::sOk);
  tessel::Object* object = nullptr;
  EXPECT_EQ(Legacy().GetProductService("ProductServices", &object), qon::sOk);
  EXPECT_NE(object, nullptr);
  EXPECT_EQ(Legacy().GetProductService("quarantine", &object), qon::eUnexpected);
  EXPECT_EQ(Legacy().GetProductService("productservices", &object), eNotHandled);
}

}  // namespace
}  // namespace bl
