// The life cycle of the whole product, driven as the host drives it.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <latch>
#include <set>
#include <thread>

#include "ferrin/src/bl_fe/testing/test_product.h"
#include "platform/product/application_info.h"
#include "platform/qon/service_hooks.h"
#include "platform/tessel/legacy_bl_service.h"
#include "platform/tessel/messages.h"
#include "platform/tessel/records/product_settings.h"
#include "platform/testing/clock.h"
#include "platform/testing/database.h"
#include "platform/testing/system_info.h"
#include "qon/datetime.h"
#include "wud_platform/bl/interfaces/active_disinfection.h"
#include "wud_platform/bl/interfaces/auto_update.h"
#include "wud_platform/bl/interfaces/bl_service.h"
#include "wud_platform/bl/interfaces/password_handler.h"
#include "wud_platform/bl/interfaces/product_update.h"
#include "wud_platform/bl/interfaces/ui_load_control.h"
#include "wud_platform/bl/signal_hub.h"
#include "wud_platform/bl/thread_pool.h"
#include "wud_platform/src/bl_lib/exports.h"
#include "wud_platform/src/bl_lib/plugin_entry.h"

namespace bl {
namespace {

using tessel::cProfileBase;
using ::testing::ElementsAre;
using ::testing::HasSubstr;

constexpr qon::result_t kNotNow = qon::eUnspecified;

class LifeCycle : public ::testing::Test {
 protected:
  SignalHub& Signals() { return product.Core().Signals(); }
  IBlService& Service() { return *(m_service = product.Core().GetStateProvider()); }
  tessel::ILegacyBlService& Legacy() { return *product.Core().GetBlService(); }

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

// Guards, scans and updates end with the product, which is no reason to worry anybody.
TEST_F(LifeCycle, TakesTasksThatEndWithItForNoNews) {
  for (const tessel::TaskState end : {tessel::kTaskStopped, tessel::kTaskFailed}) {
    SCOPED_TRACE(end);
    product.tasks.EndTasksAtStop(end);
    ASSERT_EQ(product.Load(), qon::sOk);
    ASSERT_EQ(product.tasks.Start(), qon::sOk);
    for (const char* task : {"Scan_My_Computer", "Updater"}) product.tasks.StartTask(task);
    product.WaitForTasks();
    std::set<std::string> news;
    Signals().OnProductStateChanged.Connect([&](const ProductStateChange& change) {
      news.insert(change.current.begin(), change.current.end());
    });
    std::set<std::uint32_t> states;
    Signals().OnTaskStateChanged.Connect(
        [&](const cProfileBase& task) { states.insert(task.state); });
    product.SendPrepareToStop();
    EXPECT_THAT(news, ElementsAre());
    EXPECT_THAT(states, ElementsAre(tessel::kTaskStopped));
    product.Unload();
  }
}

// A component that a task still holds may hold the threads, too.
TEST_F(LifeCycle, EndsItsThreadsWhoeverKeepsThemAndHoweverItIsStopped) {
  for (const bool isPrepared : {true, false}) {
    ASSERT_EQ(product.Load(), qon::sOk);
    const auto threads = product.Core().GetService<IThreadPool>();
    if (isPrepared) product.SendPrepareToStop();
    product.Unload();
    EXPECT_EQ(RunAsync(threads.Get(), [] {}), qon::eInvalidState) << isPrepared;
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

// The power may fail in between: then the next start counts it.
TEST_F(LifeCycle, CountsARestartOfTheMachineBeforeItIsForgotten) {
  fake::StoppedClock clock;
  ASSERT_EQ(product.Load(), qon::sOk);
  product.Unload();
  clock.SetTime(2 * fake::StoppedClock::kDefaultTime);
  product.machine.calls->Take();
  ASSERT_EQ(product.Load(), qon::sOk);
  std::string values;
  for (const std::string& call : product.machine.calls->Take()) {
    for (const char* value : {"RebootsSinceInstall", "LastStart"}) {
      if (call.ends_with(value)) values += value + std::string(" ");
    }
  }
  EXPECT_EQ(values, "RebootsSinceInstall LastStart ");
}

// Its clock begins in the same year each time, until the network tells the right one.
TEST_F(LifeCycle, KnowsRestartsOfAMachineThatForgetsTheTime) {
  using qon::in_file_time::kMinute;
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
    product.ChangeSetting(&tessel::cProductSettings::InitMode, c.mode);
    product.environment->Set(u"IsInstalledBySilentUpdate", qon::FromUtf8(c.silent));
    EXPECT_TRUE(Service().IsInstallMode());
    EXPECT_EQ(product.SendStartup(), kNotNow);
    EXPECT_EQ(steps, c.steps) << c.mode;
  }
  EXPECT_THAT(product.tracer->Text(), HasSubstr("startup interrupted (install mode 0x00000201)"));
  product.ChangeSetting(&tessel::cProductSettings::InitMode, 0);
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

struct ThrowingHost final
    : qon::Object<qon::IServiceControl, qon::IStopObserver, qon::IServiceSettingsHook> {
  qon::result_t OnStopBegins() override { throw std::runtime_error("the host fails"); }
  qon::result_t OnComponentsReleased() override { throw std::runtime_error("and again"); }
  qon::result_t Register(qon::IServiceSettingsSink*) override { return ++hooks, qon::sOk; }
  qon::result_t Unregister(qon::IServiceSettingsSink*) override { return --hooks, qon::sOk; }
  int hooks = 0;
};

TEST_F(LifeCycle, LeavesNothingBehindWhenTheHostFailsDuringTheStop) {
  const auto host = qon::MakeObject<ThrowingHost>();
  product.Register<qon::IServiceControl>(host);
  product.Register<qon::IStopObserver>(host);
  product.Register<qon::IServiceSettingsHook>(host);
  ASSERT_EQ(product.Load(), qon::sOk);
  ListenToSteps();
  EXPECT_EQ(host->hooks, 1);
  const auto kept = product.Core().GetStateProvider();
  product.SendPrepareToStop();
  EXPECT_THAT(steps, ElementsAre("announced", "stop"));
  product.Unload();
  EXPECT_EQ(host->hooks, 0);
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
  product.ChangeSetting(&tessel::cProductSettings::InitMode, tessel::BL_INITMODE_INIT);
  const auto service = product.Core().GetStateProvider();
  EXPECT_TRUE(service->IsInstallMode());
  product.Unload();
  EXPECT_FALSE(service->IsInstallMode());
}

struct VersionListener final : qon::Object<IProductUpdateEvents> {
  qon::result_t OnNotification(std::uint32_t) override { return qon::sOk; }
};

TEST_F(LifeCycle, AnswersUserInterfacesThatCallAfterTheEnd) {
  ASSERT_EQ(product.Load(), qon::sOk);
  ASSERT_EQ(product.SendStartup(), qon::sOk);
  const auto versions = product.Core().GetService<IProductUpdateEventsSubscription>();
  const auto password = product.Core().GetService<IPasswordHandler>();
  const auto updates = product.Core().GetService<IAutoUpdate>();
  const auto disinfection = product.Core().GetService<IAdvancedDisinfectionService>();
  product.Unload();
  const auto listener = qon::MakeObject<VersionListener>();
  versions->Subscribe(listener.Get());
  versions->Unsubscribe(listener.Get());
  std::uint32_t taskId = 0;
  EXPECT_LT(password->UpdatePassword(u"secret"), 0);
  EXPECT_LT(updates->IsIdleUpdateNeeded(), 0);
  EXPECT_LT(disinfection->StartActiveDisinfectTask(false, taskId), 0);
}

// It would call what has gone with the component, once that is released.
TEST_F(LifeCycle, TheHostTellsNothingToComponentsThatAreKeptLonger) {
  ASSERT_EQ(product.Load(), qon::sOk);
  const auto kept = product.GetService<IUiLoadControl>();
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

TEST_F(LifeCycle, ReportsTheTasksOfEachDayThoughTheirNumbersComeAgain) {
  fake::StoppedClock clock;
  std::u16string folder;
  product.environment->Expand(u"%Report%", folder);
  for (int day = 0; day < 3; ++day) {
    product.tasks.NumberTasksAnew();
    ASSERT_EQ(product.Load(), qon::sOk);
    EXPECT_EQ(product.tasks.Start(), qon::sOk);
    for (const char* task : {"Scan_My_Computer", "Updater"}) {
      product.tasks.StartTask(task);
      product.tasks.Finish(task);
    }
    product.WaitForTasks();
    product.SendPrepareToStop();
    product.Unload();
    clock.Advance(86'400'000);
  }
  for (const char* table : {"ODSTaskStatisticsEvent", "UpdaterTaskStatisticsEvent"}) {
    EXPECT_EQ(fake::QueryDatabase(folder + u"\\Database\\reports.db",
                                  std::string("select count(*),count(distinct timestamp) from ") +
                                      table + " join TaskEvent on id=TaskEvent_id"),
              "3|3")
        << table;
  }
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

}  // namespace
}  // namespace bl
