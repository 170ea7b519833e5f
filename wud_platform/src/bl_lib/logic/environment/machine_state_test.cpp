// What the components that watch the machine decide together.
#include <gmock/gmock.h>

#include "connected_standby.h"
#include "idle_detector.h"
#include "pause_tasks_in_hibernation.h"
#include "platform/qon/host_control.h"
#include "platform/tessel/legacy_bl_service.h"
#include "platform/tessel/messages.h"
#include "platform/tessel/records/product_settings.h"
#include "platform/testing/accounts.h"
#include "platform/testing/bases.h"
#include "platform/testing/clock.h"
#include "platform/testing/machine.h"
#include "platform/testing/network_cost.h"
#include "platform/testing/system_info.h"
#include "platform/testing/system_uptime.h"
#include "platform/windows/clock.h"
#include "power_saving_mode.h"
#include "resource_saving_task_manager.h"
#include "station_locked.h"
#include "user_activities.h"
#include "wud_platform/bl/product_sync_data.h"
#include "wud_platform/src/bl_lib/logic/network/cost_aware_networking.h"
#include "wud_platform/src/bl_lib/logic/settings/persistent_storage.h"
#include "wud_platform/src/bl_lib/testing/fake_scheduler.h"
#include "wud_platform/src/bl_lib/testing/task_questions.h"

namespace bl {
namespace {

using resource_saving_modes::ResourceSavingTaskManager;
using tessel::PowerEvent;
using ::testing::ElementsAre;
using ::testing::IsEmpty;
using windows::NetworkCostType;

constexpr std::uint64_t kSecond = 1000, kMinute = 60 * kSecond, kDay = 24 * 60 * kMinute;

// Count the holds on them.
struct NyqActivity final : qon::Object<INyqBackgroundActivityControl> {
  void SuspendBackgroundActivity() override { ++holds; }
  void ResumeBackgroundActivity() override { --holds; }
  int holds = 0;
};
struct AntiMalwareActivity final : qon::Object<IAMBackgroundActivitiesControl> {
  qon::result_t Suspend() override { return ++holds, qon::sOk; }
  qon::result_t Resume() override {
    if (std::exchange(isShortOfMemory, false)) throw std::bad_alloc();
    return --holds, qon::sOk;
  }
  int holds = 0;
  bool isShortOfMemory = false;
};

class MachineStateTest : public ::testing::Test {
 protected:
  using Types = std::vector<SuppressedTaskType>;

  MachineStateTest() {
    SetFlag("Scan_Idle", tessel::kTaskFlagStationLocked);
    power->SetSuppressedTaskTypes({{"ods", TaskLaunch::kScheduled}});
    standby->SetSuppressedTaskTypes({{"ods", TaskLaunch::kBoth}, {"updater", TaskLaunch::kBoth}});
    networking->SetSuppressedTaskTypes({{"updater", TaskLaunch::kScheduled}});
    tasks->SetModeTaskTypes(resource_saving_mode::kHibernation,
                            {{"ods", TaskLaunch::kBoth}, {"updater", TaskLaunch::kBoth}},
                            qon::eCancelled);
    tessel::cBLBaseSettings settings;
    core.Signals().OnSettingsApplied(settings);
    core.Signals().OnStartup(true);
    core.Signals().OnStartupDelayed();
    core.WaitForTasks();
    core.Signals().OnSystemIdle.Connect([this](bool isIdle) { Note(isIdle ? "idle" : "busy"); });
    core.Signals().OnIdleTasksStart.Connect(
        [this](bool mayRun) { Note(mayRun ? "idle tasks" : "no idle tasks"); });
  }

  void SetFlag(const char* task, std::uint32_t flag) {
    tessel::cProfileTree profile;
    profile.name = qon::FromUtf8(task);
    profile.type = u"ods";
    profile.m_cfg.schedule.flags = flag;
    core.tasks.AddProfile("Product", profile);
  }
  void Note(std::string event) { events.push_back(std::move(event)); }
  std::vector<std::string> TakeEvents() { return std::exchange(events, {}); }

  void Pass(std::uint64_t milliseconds) {
    core.WaitForTasks();
    clock.Advance(milliseconds);
    core.WaitForTasks();
  }
  void Session(qon::SessionChange change) {
    machine->sessions[0].locked = change == qon::SessionChange::kLock;
    core.Get<fake::SessionEvents>().Fire(&qon::ISessionEvents::OnSessionChange, change);
  }
  void Power(PowerEvent code) {
    core.tessel.Send(tessel::kMachineEventsClass, tessel::kPowerEvent, tessel::cPowerEvent{code});
  }
  void SetUptime(std::uint64_t milliseconds) {
    core.Get<fake::SystemUptime>().bootTick = windows::GetTickCount64() - milliseconds;
  }
  void SetOnBattery(bool on) { core.Get<fake::SystemInfo>().isOnBattery = on; }
  void TouchMachine() {
    activities->ReportUserActivity(0, 0, static_cast<std::uint32_t>(windows::GetTickCount64()));
  }

  // What may run now by itself, and what is not held back.
  std::string MayRun() {
    std::string free;
    const auto add = [&](const char* name, bool isFree) {
      if (isFree) free += free.empty() ? name : std::string(" ") + name;
    };
    const auto isFree = [&](const char* type, const char* task) {
      std::set<std::string> modes;
      tasks->GetSuppressingModes(type, task, false, modes);
      return modes.empty();
    };
    add("scan", isFree("ods", "Scan_My_Computer"));
    add("idle-scan", isFree("ods", "Scan_Idle"));
    add("update", isFree("updater", "Updater"));
    add("cloud", nyq->holds == 0);
    add("engine", antiMalware->holds == 0);
    return free;
  }

  fake::StoppedClock clock;
  fake::Machine machine;
  TestCore core;
  TaskQuestions questions{core};
  std::vector<std::string> events;
  const qon::objptr_t<FakeScheduler> scheduler =
      core.Provide<IScheduler>(qon::MakeObject<FakeScheduler>(core));
  const qon::objptr_t<NyqActivity> nyq = qon::MakeObject<NyqActivity>();
  const qon::objptr_t<AntiMalwareActivity> antiMalware = qon::MakeObject<AntiMalwareActivity>();
  const qon::objptr_t<ResourceSavingTaskManager> tasks = MakeLogic<ResourceSavingTaskManager>(
      core.Environment(), MakeLogic<PersistentStorage>(core.Environment()));
  const qon::objptr_t<StationLocked> station = MakeLogic<StationLocked>(core.Environment());
  const qon::objptr_t<PowerSavingMode> power =
      MakeLogic<PowerSavingMode>(core.Environment(), tasks);
  const qon::objptr_t<IdleDetector> idle =
      MakeLogic<IdleDetector>(core.Environment(), station, power, tasks);
  const qon::objptr_t<UserActivities> activities = MakeLogic<UserActivities>(core.Environment());
  const qon::objptr_t<ConnectedStandby> standby =
      MakeLogic<ConnectedStandby>(core.Environment(), tasks, nyq, antiMalware);
  const qon::objptr_t<PauseTasksInHibernation> hibernation = MakeLogic<PauseTasksInHibernation>(
      core.Environment(), tasks, activities, activities, nyq, antiMalware);
  const qon::objptr_t<CostAwareNetworking> networking = MakeLogic<CostAwareNetworking>(
      core.Environment(), tasks, qon::MakeObject<qon::Object<IUpdaterControl>>(),
      MakeLogic<PersistentStorage>(core.Environment()));
};

TEST_F(MachineStateTest, TasksRunOnlyWhenTheMachineHasTimeForThem) {
  const char* const kAll = "scan idle-scan update cloud engine";
  const char* const kUserWorks = "scan update cloud engine";
  const char* const kOnBattery = "update cloud engine";
  const auto nothing = [] {};
  const struct {
    const char* moment;
    std::function<void()> action;
    std::uint64_t time;
    const char* mayRun;
  } week[] = {
      {"the user works", nothing, kMinute, kUserWorks},
      {"he locks the station", [&] { Session(qon::SessionChange::kLock); }, 59 * kSecond,
       kUserWorks},
      {"a minute is over", nothing, kSecond, kAll},
      {"he works from afar", [&] { Session(qon::SessionChange::kRemoteConnect); }, 0, kUserWorks},
      {"he unplugs the machine", [&] { SetOnBattery(true); }, 10 * kSecond, kOnBattery},
      {"and plugs it in", [&] { SetOnBattery(false); }, 10 * kSecond, kUserWorks},
      {"he pays for the network", [] { fake::ChangeNetwork({.type = NetworkCostType::kFixed}); }, 0,
       "scan cloud engine"},
      {"and does not", [] { fake::ChangeNetwork({}); }, 0, kUserWorks},
      {"the machine sleeps", [&] { Power(PowerEvent::kSuspend); }, 30 * kSecond, ""},
      {"and wakes up",
       [&] {
         SetUptime(kMinute);
         Power(PowerEvent::kResume);
       },
       4 * kMinute - 1, ""},
      {"five minutes up", nothing, 1, kUserWorks},
      {"it sleeps twice",
       [&] {
         Power(PowerEvent::kSuspend);
         Power(PowerEvent::kSuspend);
       },
       2 * kDay, ""},
      {"it wakes up",
       [&] {
         SetUptime(20 * kSecond);
         Power(PowerEvent::kResume);
       },
       60 * kSecond, ""},
      {"the user comes", [&] { TouchMachine(); }, 9 * kSecond, "cloud"},
      {"it sleeps before the time is over", [&] { Power(PowerEvent::kSuspend); }, 1 * kDay, ""},
      {"it wakes up for good",
       [&] {
         SetUptime(89 * kSecond);
         Power(PowerEvent::kResume);
       },
       0, ""},
      {"a second later", nothing, kSecond, kUserWorks},
      {"standby begins, told twice",
       [&] {
         Power(PowerEvent::kStandbyBegins);
         Power(PowerEvent::kStandbyBegins);
       },
       kDay, ""},
      {"it ends", [&] { Power(PowerEvent::kStandbyEnds); }, 0, kUserWorks},
      {"it ends again", [&] { Power(PowerEvent::kStandbyEnds); }, 0, kUserWorks},
  };
  for (const auto& step : week) {
    step.action();
    Pass(step.time);
    EXPECT_EQ(MayRun(), step.mayRun) << step.moment;
  }
  EXPECT_EQ(nyq->holds, 0);
  EXPECT_EQ(antiMalware->holds, 0);
}

// Calls nobody: a test does.
struct Timer final : qon::Object<qon::ITimer> {
  result_t RunOnce(qon::ITask* called, std::uint32_t milliseconds) override {
    return task = called, wait = milliseconds, qon::sOk;
  }
  qon::ITask* task = nullptr;
  std::uint32_t wait = 0;
};

// The machine wakes up once: nothing would run by itself until it sleeps again.
TEST_F(MachineStateTest, TasksThatCannotBeResumedAreResumedSoonAfter) {
  const std::string free = MayRun();
  Power(PowerEvent::kSuspend);
  Pass(kDay);
  SetUptime(0);
  Power(PowerEvent::kResume);
  antiMalware->isShortOfMemory = true;
  Pass(2 * kMinute);
  Pass(kSecond);
  EXPECT_EQ(MayRun(), free);
}

TEST_F(MachineStateTest, ASleepThatIsToldWhileTasksStartAgainEndsLikeAnyOther) {
  const std::string free = MayRun();
  core.tasks.StartTask("Scan_My_Computer");
  Power(PowerEvent::kSuspend);
  Pass(kDay);
  bool sleepsAgain = true;
  core.Signals().OnTaskStart.Connect([&](const auto&, qon::RecordRef) {
    if (std::exchange(sleepsAgain, false)) {
      Power(PowerEvent::kSuspend);
      Power(PowerEvent::kResume);
    }
    return qon::sOk;
  });
  SetUptime(0);
  Power(PowerEvent::kResume);
  Pass(2 * kMinute);
  EXPECT_FALSE(sleepsAgain);
  EXPECT_EQ(MayRun(), "");
  Pass(5 * kMinute);
  EXPECT_EQ(MayRun(), free);
}

TEST_F(MachineStateTest, ATimerThatIsNotExactLeavesNothingSuspended) {
  const auto timer = qon::MakeObject<Timer>();
  core.Register<qon::ITimer>(timer);
  Power(PowerEvent::kSuspend);
  SetUptime(0);
  Power(PowerEvent::kResume);
  Pass(timer->wait - 1);
  timer->task->Run();
  EXPECT_EQ(MayRun(), "");
  Pass(timer->wait);
  timer->task->Run();
  EXPECT_EQ(MayRun(), "scan update cloud engine");
}

TEST_F(MachineStateTest, IdleTasksStartWhenTheMachineHasBeenIdleLongEnough) {
  idle->SetScreenSaverState(true);
  Pass(50 * kSecond);
  Session(qon::SessionChange::kLock);  // does not put it off
  Pass(10 * kSecond);
  EXPECT_THAT(TakeEvents(), ElementsAre("idle"));
  Pass(240 * kSecond);
  EXPECT_THAT(TakeEvents(), ElementsAre("idle tasks"));

  SetOnBattery(true);
  Pass(10 * kSecond);
  EXPECT_THAT(TakeEvents(), ElementsAre("no idle tasks"));
  core.Signals().OnScheduledEvent(0xC762603C);  // their time was over at the same moment
  Pass(0);
  EXPECT_THAT(TakeEvents(), IsEmpty());
  SetOnBattery(false);
  Pass(10 * kSecond);
  Pass(300 * kSecond);
  EXPECT_THAT(TakeEvents(), ElementsAre("idle tasks"));

  idle->SetScreenSaverState(false);
  Pass(0);
  EXPECT_THAT(TakeEvents(), IsEmpty());
  Session(qon::SessionChange::kUnlock);
  Pass(0);
  EXPECT_THAT(TakeEvents(), ElementsAre("busy", "no idle tasks"));
}

TEST_F(MachineStateTest, IdleTasksWaitForAnIdleMachineHoweverShortTheirDelay) {
  tessel::cProductSettings settings;
  settings.IdleTasksDelay = 30;
  ProductSyncDataAccessor(core.Core(), true).GetData().GetStateData().Assign(settings);
  Session(qon::SessionChange::kLock);
  Pass(60 * kSecond);
  EXPECT_THAT(TakeEvents(), ElementsAre("idle"));
  Pass(30 * kSecond);
  EXPECT_THAT(TakeEvents(), ElementsAre("idle tasks"));
}

TEST_F(MachineStateTest, ARefusedLookAtTheTasksIsTakenAgain) {
  const auto late = MakeLogic<ResourceSavingTaskManager>(
      core.Environment(), MakeLogic<PersistentStorage>(core.Environment()));
  const auto latePower = MakeLogic<PowerSavingMode>(core.Environment(), late);
  const auto lateIdle = MakeLogic<IdleDetector>(core.Environment(), station, latePower, late);
  const auto modesOf = [&](const char* task) {
    std::set<std::string> modes;
    late->GetSuppressingModes("ods", task, false, modes);
    return modes;
  };
  core.tasks.SetResult("GetProfileInfo Product", qon::eNotReady);
  SetOnBattery(true);
  core.Signals().OnStartup(true);
  core.Signals().OnStartupDelayed();
  Pass(10 * kSecond);
  EXPECT_TRUE(latePower->IsPowerSavingModeActive());
  EXPECT_THAT(modesOf("Scan_Idle"), IsEmpty());
  core.tasks.SetResult("GetProfileInfo Product", 0);
  Pass(10 * kSecond);
  EXPECT_THAT(modesOf("Scan_My_Computer"), ElementsAre(resource_saving_mode::kPowerSaving));
  EXPECT_EQ(modesOf("Scan_Idle").size(), 2u);
}

TEST_F(MachineStateTest, AChangedScheduleCountsWhenItIsStored) {
  tessel::cCfg before, now;
  now.schedule.flags = tessel::kTaskFlagStationLocked;
  core.calls->Take();
  for (int i = 0; i < 2; ++i) {
    core.Signals().OnProfileSettingsChanging("Scan_My_Computer", before, now);
  }
  EXPECT_THAT(core.calls->Take(), ElementsAre("SetSchedule 0xf7036460"));
  core.tasks.SetProfileInfo("Scan_My_Computer", now.schedule);
  EXPECT_EQ(MayRun(), "scan update cloud engine");
  Pass(11 * kSecond);
  EXPECT_EQ(MayRun(), "update cloud engine");

  core.tasks.SetProfileInfo("Scan_My_Computer", before.schedule);
  core.Signals().OnProfileModified(core.tasks.Profile("Scan_My_Computer"));
  EXPECT_EQ(MayRun(), "scan update cloud engine");
}

TEST_F(MachineStateTest, TheSettingForTheBatteryFlagsTasks) {
  const auto isFlagged = [&](const char* task) {
    return bool(core.tasks.Profile(task).m_cfg.schedule.flags & tessel::kTaskFlagPowerSaving);
  };
  EXPECT_TRUE(isFlagged("Scan_My_Computer"));
  EXPECT_FALSE(isFlagged("Updater"));
  power->SetSuppressedTaskTypes({});  // scans count in any case
  tessel::cBLBaseSettings before, now;
  now.SaveBattery = 0;
  core.Signals().OnSettingsChanged(before, now);
  EXPECT_FALSE(isFlagged("Scan_My_Computer"));
  core.Signals().OnProfileModified(core.tasks.Profile("Scan_My_Computer"));

  SetOnBattery(true);
  Pass(10 * kSecond);
  EXPECT_TRUE(power->IsPowerSavingModeActive());
  EXPECT_EQ(MayRun(), "scan update cloud engine");

  core.Signals().OnSettingsChanged(now, before);
  tessel::cTaskSchedule schedule;
  for (const char* task : {"Updater", "Scan_Startup"}) {
    core.Signals().OnCustomizeSettings(task, schedule, 0, tessel::kSettingsStored, nullptr);
    EXPECT_EQ(schedule.flags != 0, std::string(task) == "Scan_Startup");
  }
}

TEST_F(MachineStateTest, TheUserMayPayForAnUpdateOnceTheDatabasesAreOld) {
  int questions = 0;
  core.tasks.SetAnswer(tessel::kAskUseMeteredConnection,
                       [&](qon::RecordRef) { return ++questions, 1; });  // he does not
  core.Get<fake::Bases>().Set({.basesTime = clock.kDefaultTime});
  fake::ChangeNetwork({.type = NetworkCostType::kFixed});
  core.WaitForTasks();
  tessel::cTaskSchedule schedule;
  schedule.runMissed = 1;
  EXPECT_LT(core.tasks.AskModule("Updater", tessel::kPreprocessScheduledEvent, schedule), 0);
  const auto questionsAfter = [&](std::uint64_t time) {
    Pass(time);
    core.tasks.StartTask("Scan_My_Computer");
    core.tasks.Finish("Scan_My_Computer");
    core.WaitForTasks();
    return std::exchange(questions, 0);
  };
  EXPECT_EQ(questionsAfter(kDay), 0);
  EXPECT_EQ(questionsAfter(kDay), 1);
  EXPECT_EQ(questionsAfter(kMinute), 0);
  EXPECT_EQ(questionsAfter(kDay), 1);
}

TEST_F(MachineStateTest, StandbySlowsTheSchedulerDown) {
  const std::uint32_t usual = scheduler->GetCheckInterval();
  Power(PowerEvent::kStandbyBegins);
  EXPECT_EQ(scheduler->GetCheckInterval(), 60'000u);
  Power(PowerEvent::kStandbyEnds);
  EXPECT_EQ(scheduler->GetCheckInterval(), usual);
  Power(PowerEvent::kStandbyBegins);
  scheduler->SetCheckInterval(5000);
  Power(PowerEvent::kStandbyEnds);
  EXPECT_EQ(scheduler->GetCheckInterval(), 5000u);
  for (int i = 0; i < 2; ++i) Power(PowerEvent::kStandbyBegins);
  Power(PowerEvent::kStandbyEnds);
  EXPECT_EQ(scheduler->GetCheckInterval(), 5000u);
}

struct RemoteCalls final : qon::Object<qon::IRemoteCallsControl> {
  result_t SetState(bool on) override { return result == qon::sOk ? isOn = on, result : result; }
  result_t result = qon::sOk;
  bool isOn = true;
};

// A single refusal must not leave the machine as it was in its sleep.
TEST_F(MachineStateTest, WhatTheHostRefusesAsTheMachineWakesUpIsTriedAgain) {
  const auto remoteCalls = qon::MakeObject<RemoteCalls>();
  core.Register<qon::IRemoteCallsControl>(remoteCalls);
  Power(PowerEvent::kStandbyBegins);
  EXPECT_FALSE(remoteCalls->isOn);
  remoteCalls->result = qon::eNotReady;
  Power(PowerEvent::kStandbyEnds);
  remoteCalls->result = qon::sOk;
  Pass(kSecond);
  EXPECT_TRUE(remoteCalls->isOn);
}

}  // namespace
}  // namespace bl
