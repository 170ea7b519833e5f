/*
 * Exercises the task manager through a fake core: each test sets up modes, starts tasks as a user
 * or as the schedule would, switches modes on and off and then compares the calls the tasks
 * received. Take() is what most expectations rest on, since it first waits for work under way and
 * hands out only the calls made since the last Take(). A bare Take() therefore drops the calls of
 * a test's preparation. Tests with a fake::StoppedClock move time themselves, so retries come only
 * when the test wants them. The order of steps matters throughout, as a mode set up but not
 * enabled objects to nothing.
 */
#include "resource_saving_task_manager.h"

#include <gmock/gmock.h>

#include "platform/testing/clock.h"
#include "wud_platform/src/bl_lib/logic/settings/persistent_storage.h"
#include "wud_platform/src/bl_lib/testing/task_questions.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl::resource_saving_modes {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;
using Calls = std::vector<std::string>;

constexpr const char* kPower = resource_saving_mode::kPowerSaving;
constexpr const char* kBusy = resource_saving_mode::kSystemBusy;
constexpr const char* kUpdate = "Update";
// Differs from qon::eCancelled, so that a test can tell whose reason a refused start returns.
constexpr qon::result_t kOnBattery = qon::Code(0xA191000B);

class ResourceSavingTaskManagerTest : public ::testing::Test {
 protected:
  // What the manager asked of the tasks since the last time.
  Calls Take() {
    // Without the wait, calls still under way would turn up in a later Take() and spoil the
    // comparison there.
    core.WaitForTasks();
    return core.calls->Take();
  }
  bool IsRunning(const char* task) { return core.tasks.State(task) == tessel::kTaskRunning; }
  // As the task manager does when the time has come.
  void RunBySchedule(const char* task, bool runMissed = false) {
    tessel::cTaskSchedule schedule;
    // Decides what becomes of a refused run: with true it is made up for later, with false it is
    // dropped.
    schedule.runMissed = runMissed;
    // The modules are asked first, and a negative answer ends the matter. A refused run never
    // reaches StartTask, so the manager has to remember it from this question alone.
    if (core.tasks.AskModule(task, tessel::kPreprocessScheduledEvent, schedule) >= 0) {
      core.tasks.StartTask(task, true);
    }
  }

  TestCore core;
  TaskQuestions questions{core};
  // Belongs to the fixture and not to the manager, so that a second manager can find what the
  // first one kept.
  const qon::objptr_t<IPersistentStorage> storage =
      MakeLogic<PersistentStorage>(core.Environment());
  // Declared last and hence destroyed first, while the core and the storage it was given still
  // exist.
  qon::objptr_t<ResourceSavingTaskManager> manager =
      MakeLogic<ResourceSavingTaskManager>(core.Environment(), storage);
};

TEST_F(ResourceSavingTaskManagerTest, StopsWhatAModeObjectsToAndStartsItAgain) {
  manager->SetModeTaskTypes(kPower, {{"ods", TaskLaunch::kScheduled}}, kOnBattery);
  manager->SetModeTaskTypes(kBusy,
                            {{"ods", TaskLaunch::kScheduled}, {"updater", TaskLaunch::kScheduled}},
                            qon::eCancelled);
  // The only mode here that also objects to manual starts, so it alone can stop Scan_Objects.
  manager->SetModeTaskTypes(kUpdate, {{"ods", TaskLaunch::kBoth}}, qon::eCancelled);
  RunBySchedule("Scan_My_Computer");
  RunBySchedule("Scan_Startup");
  RunBySchedule("Updater");
  core.tasks.StartTask("Scan_Objects");
  Take();

  // Each step builds on the state the former left. When the film begins, the scans are already
  // stopped, so only Updater is. When the mains return, kBusy still objects, so nothing starts
  // until the film ends. After the update Scan_Objects may go on at once, being a manual run,
  // while Scan_My_Computer waits for the mains.
  const struct {
    const char* event;
    std::function<void()> action;
    Calls calls;
  } day[] = {
      {"on battery",
       [&] { manager->EnableMode(kPower); },
       {"Stop Scan_My_Computer", "Stop Scan_Startup"}},
      {"a film begins", [&] { manager->EnableMode(kBusy); }, {"Stop Updater"}},
      {"on mains", [&] { manager->DisableMode(kPower); }, {}},
      {"the film ends",
       [&] { manager->DisableMode(kBusy); },
       {"Start Scan_My_Computer", "Start Scan_Startup", "Start Updater"}},
      {"the user stops a scan", [&] { core.tasks.StopTask("Scan_Startup"); }, {}},
      {"an update begins",
       [&] { manager->EnableMode(kUpdate); },
       {"Stop Scan_My_Computer", "Stop Scan_Objects"}},
      {"on battery again", [&] { manager->EnableMode(kPower); }, {}},
      {"the update ends", [&] { manager->DisableMode(kUpdate); }, {"Start Scan_Objects"}},
      {"on mains again", [&] { manager->DisableMode(kPower); }, {"Start Scan_My_Computer"}},
      {"another film",
       [&] { manager->EnableMode(kBusy); },
       {"Stop Scan_My_Computer", "Stop Updater"}},
      {"it ends",
       [&] { manager->DisableMode(kBusy); },
       {"Start Scan_My_Computer", "Start Updater"}},
  };
  for (const auto& step : day) {
    step.action();
    EXPECT_EQ(Take(), step.calls) << step.event;
  }
  // Its user stopped it while no mode objected, so no later switch of a mode may bring it back.
  EXPECT_FALSE(IsRunning("Scan_Startup"));
}

TEST_F(ResourceSavingTaskManagerTest, RefusesWhatAnEnabledModeObjectsTo) {
  manager->SetScheduledTaskTypes("B", {"ods"}, qon::eCancelled);
  manager->Suppress("A", "Scan_Startup", kOnBattery);
  manager->SetManualTaskTypes("C", {"updater"}, qon::eCancelled);
  // A reason that is a success refuses nothing: the manual start of Scan_Startup below goes
  // through, although this mode is listed as suppressing it.
  manager->SetManualTaskTypes("Polite", {"ods"}, qon::sOk);
  const auto start = [&](const char* task, bool isScheduled) {
    isScheduled ? RunBySchedule(task) : void(core.tasks.StartTask(task));
    const bool runs = IsRunning(task);
    // Ends the run, so that the next call doesn't find the task running from this one.
    core.tasks.StopTask(task);
    return runs;
  };
  // The modes have their lists already, but none is enabled yet.
  EXPECT_TRUE(start("Scan_Startup", true));
  for (const char* mode : {"A", "B", "C", "Polite"}) manager->EnableMode(mode);
  // Both A, by its name, and B, by its type, object. Scan_Objects on the next line is refused
  // through B alone.
  EXPECT_FALSE(start("Scan_Startup", true));
  EXPECT_FALSE(start("Scan_Objects", true));
  EXPECT_TRUE(start("Scan_Startup", false));
  // C lists the type for manual starts only, so the schedule may still start it.
  EXPECT_TRUE(start("Updater", true));
  EXPECT_FALSE(start("Updater", false));

  std::set<std::string> modes;
  manager->GetSuppressingModes("ods", "Scan_Startup", false, modes);
  EXPECT_THAT(modes, ElementsAre("A", "B"));
  // The set still holds A and B from the call before. Expecting Polite alone shows that the call
  // replaces the contents and doesn't add to them.
  manager->GetSuppressingModes("ods", "Scan_Startup", true, modes);
  EXPECT_THAT(modes, ElementsAre("Polite"));
}

TEST_F(ResourceSavingTaskManagerTest, ATaskMayBeForcedToRun) {
  manager->SetManualTaskTypes(kBusy, {"ods"}, kOnBattery);
  manager->EnableMode(kBusy);
  Calls suppressed;
  manager->SubscribeTaskSuppressed([&](const std::string& type, const std::string& name) {
    suppressed.push_back(type + " " + name);
  });
  // One decider that says true is enough to override the mode, and the start then isn't reported
  // as suppressed either.
  manager->SubscribeForceRun(
      [](const std::string&, const std::string& name) { return name == "Scan_Objects"; });
  EXPECT_EQ(core.tasks.StartTask("Scan_Objects"), qon::sOk);
  // The caller gets the reason given with the types of the mode, not a general error.
  EXPECT_EQ(core.tasks.StartTask("Scan_Startup"), kOnBattery);
  EXPECT_THAT(suppressed, ElementsAre("ods Scan_Startup"));
}

TEST_F(ResourceSavingTaskManagerTest, MakesUpForRefusedStartsOnce) {
  manager->SetModeTaskTypes(kBusy, {{"ods", TaskLaunch::kBoth}}, qon::eCancelled);
  manager->Suppress(kPower, "Scan_Startup", qon::eCancelled);
  manager->EnableMode(kBusy);
  manager->EnableMode(kPower);
  core.tasks.StartTask("Scan_Objects");
  RunBySchedule("Scan_My_Computer", false);
  RunBySchedule("Scan_Startup", true);
  RunBySchedule("Scan_Rootkits", true);
  // The schedule of this scan can't be read for now, so whether its run is still due stays open.
  core.tasks.SetResult("GetProfileInfo Scan_Rootkits", qon::eNotReady);
  EXPECT_THAT(Take(), IsEmpty());

  manager->DisableMode(kBusy);
  // Scan_My_Computer is dropped, as its schedule doesn't run what it missed. Scan_Startup is still
  // held by kPower, and Scan_Rootkits has to wait until its profile can be read.
  EXPECT_THAT(Take(), ElementsAre("Start Scan_Objects"));
  core.tasks.SetResult("GetProfileInfo Scan_Rootkits", qon::sOk);
  manager->DisableMode(kPower);
  // Scan_Objects is missing here because its start was made up for already.
  EXPECT_THAT(Take(), ::testing::UnorderedElementsAre("Start Scan_Rootkits", "Start Scan_Startup"));

  // They still count as scheduled.
  manager->EnableMode(kPower);
  // Suppress names only scheduled starts, so this stop proves that the made-up run kept its
  // origin. Scan_Rootkits isn't named and runs on.
  EXPECT_THAT(Take(), ElementsAre("Stop Scan_Startup"));
}

TEST_F(ResourceSavingTaskManagerTest, MakesUpForRefusedStartsAlsoWhenTheHostIsBusy) {
  fake::StoppedClock clock;
  manager->SetModeTaskTypes(kPower, {{"ods", TaskLaunch::kBoth}}, kOnBattery);
  manager->EnableMode(kPower);
  RunBySchedule("Scan_Startup", true);
  core.tasks.StartTask("Scan_Objects");
  for (const char* call : {"Start Scan_Startup", "Start Scan_Objects"}) {
    core.tasks.SetResult(call, qon::eNotReady);
  }
  // Both starts are due now but fail with eNotReady, so they have to stay pending.
  manager->DisableMode(kPower);
  Take();
  manager->EnableMode(kPower);
  for (const char* call : {"Start Scan_Startup", "Start Scan_Objects"}) {
    core.tasks.SetResult(call, qon::sOk);
  }
  // Gives a retry its chance while the mode is enabled again. The host would accept the starts
  // now, so only the mode holds them back.
  clock.Advance(1000);
  EXPECT_THAT(Take(), IsEmpty());
  manager->DisableMode(kPower);
  EXPECT_THAT(Take(), ::testing::UnorderedElementsAre("Start Scan_Startup", "Start Scan_Objects"));
}

TEST_F(ResourceSavingTaskManagerTest, MakesUpForScheduledRunsAfterARestartOfTheProduct) {
  const auto start = [this] {
    // The old manager must be gone before the new one is made, as after a real restart. Otherwise
    // both would answer for the same tasks.
    manager = nullptr;
    manager = MakeLogic<ResourceSavingTaskManager>(core.Environment(), storage);
    manager->SetModeTaskTypes(kPower, {{"ods", TaskLaunch::kBoth}}, kOnBattery);
    manager->EnableMode(kPower);
    // Only with this signal does the new manager take up the runs that were kept in the storage.
    core.Signals().OnStartupDelayed();
  };
  for (const char* scan : {"Scan_Startup", "Scan_Rootkits", "Scan_My_Computer"}) {
    core.tasks.SetProfileInfo(scan,
                              tessel::cTaskSchedule{.mode = tessel::ScheduleMode::kTimetable});
  }
  start();
  manager->DisableMode(kPower);
  // This run really starts and is then stopped by the mode, whereas Scan_Startup below is refused
  // from the outset. Both have to survive the restart.
  RunBySchedule("Scan_Rootkits");
  manager->EnableMode(kPower);
  RunBySchedule("Scan_Startup", true);
  // Neither this run nor the manual start after it may survive: the one isn't to be made up for,
  // the other has no schedule.
  RunBySchedule("Scan_My_Computer", false);
  core.tasks.StartTask("Scan_Objects");
  start();
  // A second restart with the mode still enabled must not lose what the first one took over.
  start();
  Take();
  manager->DisableMode(kPower);
  EXPECT_THAT(Take(), ::testing::UnorderedElementsAre("Start Scan_Rootkits", "Start Scan_Startup"));
  // Both runs have been made up for, so a further restart must find nothing left to start.
  start();
  Take();
  manager->DisableMode(kPower);
  EXPECT_THAT(Take(), IsEmpty());
}

TEST_F(ResourceSavingTaskManagerTest, AnEndedScheduleTakesItsWaitingRunsWithIt) {
  manager->SetModeTaskTypes(kBusy, {{"ods", TaskLaunch::kBoth}}, qon::eCancelled);
  RunBySchedule("Scan_My_Computer");
  core.tasks.StartTask("Scan_Objects");
  manager->EnableMode(kBusy);
  RunBySchedule("Scan_Startup", true);
  RunBySchedule("Scan_Rootkits", true);
  // The new schedule has to be in place before the signal, so that whoever reads it in answer to
  // the signal finds the new one.
  const auto setMode = [this](const char* task, tessel::ScheduleMode mode) {
    core.tasks.SetProfileInfo(task, tessel::cTaskSchedule{.mode = mode});
    core.Signals().OnProfileModified(core.tasks.Profile(task));
  };
  // Scan_Objects is among them on purpose: it waits for a manual start, which doesn't depend on a
  // schedule and so outlives its end.
  for (const char* task : {"Scan_My_Computer", "Scan_Objects", "Scan_Startup"}) {
    setMode(task, tessel::ScheduleMode::kManual);
  }
  setMode("Scan_Rootkits", tessel::ScheduleMode::kTimetable);
  Take();
  manager->DisableMode(kBusy);
  EXPECT_THAT(Take(), ::testing::UnorderedElementsAre("Start Scan_Objects", "Start Scan_Rootkits"));
}

TEST_F(ResourceSavingTaskManagerTest, WhoGoesOnAfterAPauseDecidesWhoseRunItIs) {
  manager->SetModeTaskTypes(kPower, {{"ods", TaskLaunch::kScheduled}}, kOnBattery);
  // kPower objects to scheduled runs only, so whether the scan survives EnableMode tells whose run
  // the manager takes it for.
  const struct {
    const char* name;
    std::function<void()> goOn;
    bool isUsers;
  } cases[] = {
      {"the user", [&] { core.tasks.StartTask("Scan_My_Computer"); }, true},
      {"a component", [&] { manager->StartScheduled("Scan_My_Computer"); }, false},
      {"the schedule", [&] { RunBySchedule("Scan_My_Computer"); }, false},
  };
  for (const auto& c : cases) {
    RunBySchedule("Scan_My_Computer");
    core.tasks.SetProfileState("Scan_My_Computer", tessel::TaskRequest::kPause);
    c.goOn();
    manager->EnableMode(kPower);
    EXPECT_EQ(IsRunning("Scan_My_Computer"), c.isUsers) << c.name;
    core.tasks.StopTask("Scan_My_Computer");
    manager->DisableMode(kPower);
    // A run that the mode had stopped starts again as the mode goes, and would still be running in
    // the next case.
    core.tasks.StopTask("Scan_My_Computer");
  }
}

TEST_F(ResourceSavingTaskManagerTest, KnowsWhoseRunItIsWheneverTheHostAsksAboutItsStart) {
  fake::StoppedClock clock;
  manager->SetModeTaskTypes(kPower, {{"ods", TaskLaunch::kScheduled}}, kOnBattery);
  const char* const scan = "Scan_My_Computer";
  const auto runsOn = [&](bool isOnBattery) {
    isOnBattery ? manager->EnableMode(kPower) : manager->DisableMode(kPower);
    core.WaitForTasks();
    clock.Advance(1);
    return IsRunning(scan);
  };
  // The host may ask about a start before or after it has answered the request, and the manager
  // must recognise its own restarts either way.
  for (const bool isLater : {false, true}) {
    SCOPED_TRACE(isLater);
    core.tasks.AskAfterAnswer(isLater);
    RunBySchedule(scan);
    // One round wouldn't do: if a restart were taken for the user's, only the next switch to
    // battery would show it, as the scan would run on.
    for (int day = 0; day < 3; ++day) {
      EXPECT_FALSE(runsOn(/*isOnBattery=*/true));
      EXPECT_TRUE(runsOn(/*isOnBattery=*/false));
    }
    runsOn(/*isOnBattery=*/true);
    core.tasks.StartTask(scan);  // the user wants it now
    // Refused while the user's run is going on. It must neither turn that run into a scheduled
    // one, which the next switch to battery would stop, nor leave a start behind.
    RunBySchedule(scan, /*runMissed=*/true);
    EXPECT_TRUE(runsOn(/*isOnBattery=*/false));
    EXPECT_TRUE(runsOn(/*isOnBattery=*/true));
    core.tasks.Finish(scan);
    core.tasks.StartTask(scan);
    EXPECT_TRUE(IsRunning(scan));
    core.tasks.Finish(scan);
    // Nothing may be pending any more, as the user's run has taken the place of the missed one.
    EXPECT_FALSE(runsOn(/*isOnBattery=*/false));
  }
}

// The machine is on mains again before the scan has ended.
TEST_F(ResourceSavingTaskManagerTest, StartsATaskAgainThatIsStillEnding) {
  fake::StoppedClock clock;
  manager->SetModeTaskTypes(kPower, {{"ods", TaskLaunch::kScheduled}}, kOnBattery);
  // Disables the mode at the very moment the scan reports that it is stopping, when it can't be
  // started yet.
  core.Signals().OnTaskStateChanged.Connect([this](const tessel::cProfileBase& task) {
    if (task.state == tessel::kTaskStopping) manager->DisableMode(kPower);
  });
  RunBySchedule("Scan_My_Computer");
  manager->EnableMode(kPower);
  // The mode no longer objects, but the start has to wait for the scan to end and comes only as
  // the clock moves on.
  EXPECT_FALSE(IsRunning("Scan_My_Computer"));
  clock.Advance(1000);
  core.WaitForTasks();
  EXPECT_TRUE(IsRunning("Scan_My_Computer"));
}

TEST_F(ResourceSavingTaskManagerTest, AsksForNoTaskThatItsUserHasDeleted) {
  fake::StoppedClock clock;
  manager->SetModeTaskTypes(kPower, {{"ods", TaskLaunch::kBoth}}, kOnBattery);
  core.tasks.StartTask("Scan_Objects");
  core.tasks.StartTask("Scan_Rootkits");
  manager->EnableMode(kPower);
  core.tasks.StartTask("Scan_Startup");
  // One of them was stopped while running, the other refused at its start, so both kinds of
  // pending start are covered.
  for (const char* scan : {"Scan_Objects", "Scan_Startup"}) core.tasks.DeleteProfile(scan);
  manager->DisableMode(kPower);
  // Looks for one call only, because this Take() also returns the stops that EnableMode caused.
  EXPECT_THAT(Take(), ::testing::Contains("Start Scan_Startup"));
  for (int hour = 0; hour < 2; ++hour) {
    // An hour in milliseconds. A retry for a deleted task would show up here.
    clock.Advance(3'600'000);
    EXPECT_THAT(Take(), IsEmpty());
  }
}

TEST_F(ResourceSavingTaskManagerTest, AStoppedTaskThatIsAskedForAgainStartsOnce) {
  manager->SetModeTaskTypes(kBusy, {{"ods", TaskLaunch::kBoth}}, qon::eCancelled);
  core.tasks.StartTask("Scan_Objects");
  manager->EnableMode(kBusy);
  // The stopped run and this refused start concern the same task, so they must become one pending
  // start, not two.
  core.tasks.StartTask("Scan_Objects");
  Take();
  manager->DisableMode(kBusy);
  EXPECT_THAT(Take(), ElementsAre("Start Scan_Objects"));
}

TEST_F(ResourceSavingTaskManagerTest, AsksABusyHostAgainForWhatATaskHasToDo) {
  fake::StoppedClock clock;
  manager->SetModeTaskTypes(kPower, {{"ods", TaskLaunch::kScheduled}}, kOnBattery);
  RunBySchedule("Scan_My_Computer");
  const auto beBusyWhile = [&](const char* call, const auto& action) {
    core.tasks.SetResult(call, qon::eNotReady);
    action();
    // Keeps the host busy for a second, so that a retry in that time fails as well. Nothing but
    // the clock prompts the manager to ask again.
    clock.Advance(1000);
    core.tasks.SetResult(call, qon::sOk);
    clock.Advance(2000);
    core.WaitForTasks();
  };
  beBusyWhile("Stop Scan_My_Computer", [this] { manager->EnableMode(kPower); });
  EXPECT_FALSE(IsRunning("Scan_My_Computer"));
  beBusyWhile("Start Scan_My_Computer", [this] { manager->DisableMode(kPower); });
  EXPECT_TRUE(IsRunning("Scan_My_Computer"));
}

TEST_F(ResourceSavingTaskManagerTest, TriesAgainWhatFailed) {
  // With this state the manager pauses tasks of the type where it would otherwise stop them, as
  // the calls below show.
  manager->SetSuppressState("ods", 1);
  manager->SetManualTaskTypes(kBusy, {"ods"}, qon::eCancelled);
  core.tasks.StartTask("Scan_Objects");
  core.tasks.SetResult("Pause Scan_Objects", qon::eNotReady);
  manager->EnableMode(kBusy);
  EXPECT_TRUE(IsRunning("Scan_Objects"));
  core.tasks.SetResult("Pause Scan_Objects", qon::sOk);
  // The start of another task is enough to have the failed pause tried again, though no clock is
  // moved here.
  core.tasks.StartTask("Updater");
  EXPECT_EQ(core.tasks.State("Scan_Objects"), tessel::kTaskPaused);

  core.tasks.SetResult("Start Scan_Objects", qon::eNotReady);
  manager->DisableMode(kBusy);
  EXPECT_FALSE(IsRunning("Scan_Objects"));
  core.tasks.SetResult("Start Scan_Objects", qon::sOk);
  // Stopped first, so that the next line is a real start and again gives occasion to retry.
  core.tasks.StopTask("Updater");
  core.tasks.StartTask("Updater");
  EXPECT_TRUE(IsRunning("Scan_Objects"));
}

}  // namespace
}  // namespace bl::resource_saving_modes
