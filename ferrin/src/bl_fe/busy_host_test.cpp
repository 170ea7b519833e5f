// The host refuses one call at the wrong moment. What the user has decided, and what is due, is
// done all the same.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "ferrin/src/bl_fe/testing/test_product.h"
#include "platform/tessel/legacy_bl_service.h"
#include "platform/tessel/messages.h"
#include "platform/tessel/records/alerts.h"
#include "platform/tessel/records/hips_settings.h"
#include "platform/testing/application_control.h"
#include "platform/testing/clock.h"
#include "platform/testing/disinfection_events.h"
#include "platform/testing/refusals.h"
#include "platform/testing/system_info.h"
#include "platform/testing/threat_context.h"
#include "platform/testing/threats.h"
#include "platform/windows/file.h"
#include "reporting/model/records/system_watcher.h"
#include "wud_platform/bl/interfaces/active_disinfection.h"
#include "wud_platform/bl/interfaces/ask_threat_disinfect_action.h"
#include "wud_platform/bl/interfaces/host_file_controller.h"
#include "wud_platform/bl/interfaces/notification_actions.h"
#include "wud_platform/bl/interfaces/notification_center.h"
#include "wud_platform/bl/interfaces/persistent_storage.h"
#include "wud_platform/bl/interfaces/report_events.h"
#include "wud_platform/bl/interfaces/scan_task_state.h"
#include "wud_platform/bl/signal_hub.h"

namespace bl {
namespace {

using ::testing::Contains;
using ::testing::IsSupersetOf;
using ::testing::Pair;

// Runs a scenario against a loaded product while the host fails. Try hands each scenario over many
// times without restarting the product, so a scenario must end in a state from which it can begin
// again: tasks finished, recorded calls taken.
class BusyHost : public ::testing::Test {
 protected:
  BusyHost() {
    // Comes before Load, so that the refusals already stand between the product and its host when
    // the product starts.
    refusals.StandBefore(product);
    EXPECT_EQ(product.Load(), qon::sOk);
    EXPECT_EQ(product.SendStartup(), qon::sOk);
    product.tessel.Send(tessel::kProductClass, tessel::kStartDelayedTasks);
    // Lets the work of the delayed start run out here. Otherwise it would run inside the first
    // scenario and be counted among its calls.
    Wait(10);
  }
  // The body of the destructor runs before the members are destroyed, so the product is unloaded
  // while the clock and the refusals still exist.
  ~BusyHost() { product.Unload(); }

  // With a healthy host, and then with one that fails in each of the calls that it got, one by one.
  void Try(const std::function<void()>& act) {
    // Drops what was recorded before, so that the next take holds the calls of this one run alone.
    refusals.TakeCalls();
    act();
    const auto healthy = refusals.TakeCalls();
    for (const auto failure :
         {fake::Refusals::Failure::kRefusal, fake::Refusals::Failure::kException}) {
      // The counts of the healthy run decide how often the scenario is repeated. With two
      // operations called twice and once, act runs 1 + 2 * (2 + 1) = 7 times. The list is a copy,
      // so calls made in the failing runs do not lengthen the loop.
      for (const auto& [operation, calls] : healthy) {
        for (int call = 1; call <= calls; ++call) {
          SCOPED_TRACE(::testing::Message()
                       << "service 0x" << std::hex << operation.service << std::dec << " slot "
                       << operation.slot << " call " << call
                       << (failure == fake::Refusals::Failure::kRefusal ? " refused" : " threw"));
          // Armed anew before each run, and calls are numbered from 1.
          refusals.FailOnce(operation, call, failure);
          // The expectations within act are the same as with the healthy host, so a scenario can
          // only expect what one failure must not change.
          act();
        }
      }
    }
  }
  // Goes second by second and lets the tasks finish after each, so that a timer set by one step
  // can still fire in a later one. Wait(10) moves the clock ten times by 1000 ms and waits for
  // tasks eleven times; Wait(0) would only wait for tasks.
  void Wait(int seconds) {
    product.WaitForTasks();
    for (; seconds > 0; --seconds) clock.Advance(1000), product.WaitForTasks();
  }
  bool IsRunning(const char* task) { return product.tasks.State(task) == tessel::kTaskRunning; }
  // As the task manager does when the time has come.
  void RunBySchedule(const char* task) {
    const tessel::cTaskSchedule schedule{.mode = tessel::ScheduleMode::kTimetable, .runMissed = 1};
    // The module has a say before the start: a negative result means that the task is not started
    // now.
    if (product.tasks.AskModule(task, tessel::kPreprocessScheduledEvent, schedule) >= 0) {
      product.tasks.StartTask(task, true);
    }
    // Makes this helper fit only for occasions on which the run has to be put off.
    EXPECT_FALSE(IsRunning(task));
  }

  // The clock and the refusals are declared before the product, so they are built before it and
  // outlive it.
  fake::StoppedClock clock;
  fake::Refusals refusals;
  TestProduct product;
};

// A scan finds a threat that the user excludes.
class BusyHostAndThreat : public BusyHost {
 protected:
  // Ties the parts together by their ids: process 88 belongs to session 2, the answer is set for
  // session 2, and the threat names process 88 and the running scan.
  BusyHostAndThreat() {
    product.machine->processes.push_back({.id = 88, .sessionId = 2});
    product.ChangeSetting(&tessel::cProductSettings::m_bInteractive, true);
    // The answer is written into the question's own record, where the asker finds it.
    product.tasks.SetAnswerOfSession(2, [](qon::RecordRef question) {
      question.As<tessel::cAskObjectAction>()->m_nResultAction =
          tessel::ask_action::kAddToExclusions;
      return 1;
    });
    product.tasks.StartTask("Scan_Objects");
    threat->processId = 88;
    threat->verdict.threatName = "Worm.A";
    threat->properties->Put(product::threat_property_id::kTaskId,
                            product.tasks.Profile("Scan_Objects").m_nRuntimeId);
  }
  void Exclude() {
    using namespace product::threat_action;
    // Begins with another action than the expected one, so that the check below proves that the
    // user's answer has arrived.
    std::uint32_t action = kCure;
    bool applyToAll = false;
    EXPECT_EQ(product.GetService<IAskThreatDisinfectAction>()->AskAction(
                  kCure | kAddToExclusions, kCure, 0, threat.Get(), action, applyToAll),
              qon::sOk);
    EXPECT_EQ(action, kAddToExclusions);
  }
  // Made after the base has loaded the product and before the constructor's body, which fills it
  // in.
  const qon::objptr_t<fake::ThreatContext> threat = qon::MakeObject<fake::ThreatContext>();
};

TEST_F(BusyHostAndThreat, UserIsAskedAboutAThreatAndHeeded) {
  Try([&] {
    Exclude();
    Wait(1);
    // Take empties the list, so each run must add the rule itself and cannot pass on the calls of
    // the run before.
    EXPECT_THAT(product.calls->Take(), Contains("AddExclusionRule  Worm.A "));
  });
}

// Two decisions about one threat are made while the threats service refuses, and only the later
// one is carried out afterwards. Pairs are (exclusions, treatments): excluding and then treating
// gives (0, 1), the other order gives (1, 0).
TEST_F(BusyHostAndThreat, TheUsersLastWordCounts) {
  auto& threats = product.Get<fake::Threats>();
  // The same id 7 stands in the context, the list of threats and the notification, so both
  // decisions concern one threat.
  threat->SetThreatId(7);
  threats.Set({{.id = 7}});
  product.Get<fake::ThreatsEvents>().Fire(&product::IThreatsEvents::OnThreatsChanged,
                                          std::vector<product::ThreatChange>{{.threatId = 7}});
  const auto treat = [this] {
    notification_center::NotificationWithThreatData shown;
    shown.threatId = 7;
    product.GetService<notification_center::IActionExecuter>()->ExecuteAction(
        "ProcessThreat", shown, nullptr, nullptr);
    product.WaitForTasks();
  };
  const auto becomeIdle = [&] {
    // Drops the attempts made during the refusal; only what happens once the service is ready gets
    // counted.
    product.calls->Take();
    threats.Refuse(qon::sOk);
    Wait(10);
    const auto calls = product.calls->Take();
    return std::pair(std::ranges::count(calls, "AddExclusionRule  Worm.A "),
                     std::ranges::count(calls, "ProcessThreats 7 0 0"));
  };
  threats.Refuse(qon::eNotReady);
  Exclude();
  treat();
  EXPECT_THAT(becomeIdle(), Pair(0, 1));
  threats.Refuse(qon::eNotReady);
  treat();
  Exclude();
  EXPECT_THAT(becomeIdle(), Pair(1, 0));
}

TEST_F(BusyHost, UserActsOnWhatAScanHasLeft) {
  auto& threats = product.Get<fake::Threats>();
  notification_center::NotificationWithThreatData shown;
  shown.threatId = 7;
  Try([&] {
    product.tasks.StartTask("Scan_Qscan");
    // Read after the start and in every run, so that the threat and the statistics belong to the
    // scan that is running now.
    const std::uint32_t scan = product.tasks.Profile("Scan_Qscan").m_nRuntimeId;
    threats.Describe({.taskId = scan, .threatId = 7, .dangerLevel = 1});
    threats.SetTaskStatistics(scan, {3, 1});
    product.Get<fake::ThreatsEvents>().Fire(&product::IThreatsEvents::OnThreatsChanged,
                                            std::vector<product::ThreatChange>{{.threatId = 7}});
    product.tasks.Finish("Scan_Qscan");
    ScanTaskState state;
    product.GetService<IScanTaskStateProvider>()->GetScanTaskStateById(scan, state);
    EXPECT_EQ(state.counters.threatsNotDisinfected, 1u);
    EXPECT_EQ(state.counters.maxThreatLevel, 1u);

    const auto actions = product.GetService<notification_center::IActionExecuter>();
    for (const char* action : {"ProcessThreat", "AddThreatToExclusionList"}) {
      EXPECT_EQ(actions->ExecuteAction(action, shown, nullptr, nullptr), qon::sOk);
    }
    Wait(1);
    // Further calls and any order are accepted, so an attempt that is repeated after a failure
    // does no harm here.
    EXPECT_THAT(product.calls->Take(), IsSupersetOf({"ProcessThreats 7 0 0", "ExcludeThreat 7"}));
  });
}

TEST_F(BusyHost, AdvancedDisinfectionRunsAndTheScanAfterIt) {
  // The default is false, so no full scan is due until the flag is set below.
  const auto isScanDue = OpenPersistentValue<bool>(
      product.Core().QueryService<IPersistentStorage>(), "", "NeedAfterADFullScan", false);
  Try([&] {
    tessel::cAskObjectAction request;
    request.m_sObjectName = u"C:\\Windows\\rootkit.sys";
    product.tasks.AskAction(0, tessel::kRunAdvancedDisinfection, request);
    Wait(1);
    EXPECT_TRUE(IsRunning("Active_Disinfect"));
    // Ends the task, so that the next run can only find it running if it was started again.
    product.tasks.Finish("Active_Disinfect", tessel::kTaskFailed);

    SetPersistentValue(isScanDue, true);  // as after a restart of the machine
    product.GetService<IActiveDisinfectionManager>()->StartFullScanIfNeeded();
    Wait(1);
    EXPECT_TRUE(IsRunning("Scan_My_Computer"));
    product.tasks.Finish("Scan_My_Computer");
  });
}

TEST_F(BusyHost, ScansThatWerePutOffRunWhenNothingIsInTheirWay) {
  // A reference into the fake: assigning to it changes the power state that the fake reports.
  auto& isOnBattery = product.Get<fake::SystemInfo>().isOnBattery;
  product.tasks.SetProfileInfo("Scan_My_Computer",
                               tessel::cTaskSchedule{.mode = tessel::ScheduleMode::kTimetable});
  Try([&] {
    isOnBattery = true;
    Wait(11);
    RunBySchedule("Scan_My_Computer");
    isOnBattery = false;
    Wait(21);
    EXPECT_TRUE(IsRunning("Scan_My_Computer"));
    // Here the full scan stands in the way instead of the battery; the quick scan must wait until
    // that one is finished.
    RunBySchedule("Scan_Qscan");
    product.tasks.Finish("Scan_My_Computer");
    Wait(2);
    EXPECT_TRUE(IsRunning("Scan_Qscan"));
    // Leaves no scan running, as the next run expects at its first RunBySchedule that the full
    // scan is not.
    product.tasks.Finish("Scan_Qscan");
  });
}

TEST_F(BusyHost, ReportsNameTheProcessBehindAThreat) {
  struct Reports final : qon::Object<reporting::IReportEventsSink> {
    qon::result_t OnReportEvent(const reporting::ReportTaskInfo&, qon::RecordRef event) override {
      const auto* undone = event.As<reporting::SystemWatcherRollbackProcessedEvent>();
      // An event without a process id is kept as 0, so it fails the comparison with 88 instead of
      // going unnoticed.
      if (undone) processes.push_back(undone->processId.value_or(0));
      return qon::sOk;
    }
    std::vector<std::uint64_t> processes;
  };
  const auto reports = qon::MakeObject<Reports>();
  product.GetService<reporting::IReportEventsSubscription>()->Subscribe(reports.Get());
  product.machine->processes.push_back({.id = 88, .sessionId = 1});
  product.tasks.StartTask("File_Monitoring");
  const auto threat = qon::MakeObject<fake::ThreatContext>();
  threat->processId = 88;
  threat->properties->Put(product::threat_property_id::kTaskId,
                          product.tasks.Profile("File_Monitoring").m_nRuntimeId);
  Try([&] {
    product.Get<fake::RollbackEvents>().Fire(&product::IRollbackEvents::OnAction, threat.Get(),
                                             product::RollbackActionInfo{.processId = 88}, 0);
    // The list is emptied with each check, so every run has to report the process exactly once.
    EXPECT_THAT(std::exchange(reports->processes, {}), ::testing::ElementsAre(88));
  });
}

// With those of the database they would pass for others.
TEST_F(BusyHost, MakersProgramsHaveTheIdsOfTheApplicationControl) {
  using Application = tessel::HipsApplication;
  tessel::CHipsSettings database;
  // The database gives a.exe the id 5 within group 2. The settings must end up with the id that
  // the application control returns for the same name.
  database.applications.children = {{.id = Application::kGroup | 2,
                                     .parentId = Application::kRootId,
                                     .children = {{.id = 5, .parentId = Application::kGroup | 2}}}};
  database.applications.children[0].name = u"trusted";
  database.applications.children[0].children[0].name = u"a.exe";
  product.WriteMakersRules(database);
  Try([&] {
    product.Core().Signals().OnReportDbCreated();
    Wait(2);
    tessel::CHipsSettings settings;
    product.tasks.GetProfileInfo("Hips", settings);
    std::uint32_t id = 0;
    product.Get<fake::ApplicationControl>().GetApplicationId(u"a.exe", id);
    // A missing group or program makes at() throw, which fails the test instead of reading past
    // the end.
    EXPECT_EQ(settings.applications.children.at(0).children.at(0).id, id);
  });
}

TEST_F(BusyHost, HostsFileIsCured) {
  std::u16string path;
  product.environment->Expand(u"%SystemRoot%\\system32\\drivers\\etc\\hosts", path);
  Try([&] {
    // Written anew in every run, because the run before has already cured the file. Only the
    // localhost line may remain.
    product.drives.Write(path, "1.1.1.1 www.morvath-lab.invalid\n127.0.0.1 localhost\n");
    EXPECT_EQ(product.GetService<IHostFileController>()->CureHostsFile(), qon::sOk);
    EXPECT_EQ(windows::ReadWholeFile(path), "127.0.0.1 localhost\n");
  });
}

}  // namespace
}  // namespace bl
