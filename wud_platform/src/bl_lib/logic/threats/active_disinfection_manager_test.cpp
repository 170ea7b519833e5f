/*
 * Drives an ActiveDisinfectionManager through disinfections, restarts and full scans, against the
 * fake task manager of a TestCore. The tests start and finish tasks there, raise the core's
 * signals, and then look at what the manager answers, remembers or leaves in the scan's profile.
 * Restart() rebuilds the manager over the same core, so what it knows afterwards comes from
 * storage. OnStartup(true) stands for the first start after a reboot of the machine,
 * OnStartup(false) for one of the service alone, and several expectations hang on that difference.
 */
#include "active_disinfection_manager.h"

#include <gmock/gmock.h>

#include "platform/tessel/messages.h"
#include "platform/tessel/records/alerts.h"
#include "platform/tessel/records/statistics.h"
#include "platform/testing/clock.h"
#include "platform/testing/machine.h"
#include "wud_platform/src/bl_lib/logic/environment/resource_saving_task_manager.h"
#include "wud_platform/src/bl_lib/logic/scans/full_scan_event_source.h"
#include "wud_platform/src/bl_lib/logic/settings/persistent_storage.h"
#include "wud_platform/src/bl_lib/testing/task_questions.h"

namespace bl {
namespace {

struct Listener final : qon::Object<IActiveDisinfectionEvents> {
  result_t OnActiveDisinfectionStarted() override { return ++started, qon::sOk; }
  std::atomic<int> started{0};
};

class ActiveDisinfectionManagerTest : public ::testing::Test {
 protected:
  ActiveDisinfectionManagerTest() { Restart(); }

  void Restart() {
    // The old manager has to go before the new one is built; otherwise both would be connected to
    // the signals of one core for a while.
    manager = nullptr;
    manager = MakeLogic<ActiveDisinfectionManager>(
        core.Environment(), fullScans, modes,
        qon::objptr_t<IPersistentStorage>(MakeLogic<PersistentStorage>(core.Environment())));
  }
  void Disinfect() {
    core.tasks.StartTask("Active_Disinfect");
    core.WaitForTasks();
  }
  AlertDecision Decide(std::uint32_t actionId) {
    AlertDecision decision{7};
    manager->DecideAlert(decision, actionId, {});
    return decision;
  }
  // What is still to be done: "scan", "cleanup" or both.
  std::string Needs() {
    // The manager fills in these fields when statistics are collected. A scan alone gives "scan "
    // with its trailing space, both give "scan cleanup", and nothing due gives an empty string.
    tessel::cBLBaseStatistics statistics;
    core.Signals().CollectStatistics(statistics);
    EXPECT_EQ(manager->IsFullScanAfterADNeeded(), statistics.fullScanIsDue);
    return std::string(statistics.fullScanIsDue ? "scan " : "") +
           (statistics.cleanupIsDue ? "cleanup" : "");
  }

  // Members are built from top to bottom and destroyed in reverse: the clock and the machine are
  // in place before the core, and the manager, declared last, goes first. Restart() in the
  // constructor needs modes and fullScans to exist already.
  fake::StoppedClock clock;
  fake::Machine machine;
  TestCore core;
  TaskQuestions questions{core};
  const qon::objptr_t<IResourceSavingTaskManager> modes =
      MakeLogic<resource_saving_modes::ResourceSavingTaskManager>(
          core.Environment(), MakeLogic<PersistentStorage>(core.Environment()));
  const qon::objptr_t<IFullScanEventSource> fullScans =
      MakeLogic<FullScanCompletedEventSource>(core.Environment());
  qon::objptr_t<ActiveDisinfectionManager> manager;
};

TEST_F(ActiveDisinfectionManagerTest, ClearsTheWayWhileADisinfectionRuns) {
  const auto listener = qon::MakeObject<Listener>();
  manager->Subscribe(listener.Get());
  manager->SetSuppressedTaskTypes({{"ods", TaskLaunch::kBoth}, {"updater", TaskLaunch::kBoth}});
  EXPECT_EQ(manager->CanStartAdvancedDisinfection(), 1);
  EXPECT_EQ(Decide(tessel::kAskAdvancedDisinfection), AlertDecision::kShow);
  EXPECT_EQ(core.tasks.StartTask("Updater"), 0);
  // Ended here so that the refusal below can only come from the disinfection, not from an updater
  // that still runs.
  core.tasks.Finish("Updater");

  Disinfect();
  EXPECT_EQ(listener->started, 1);
  EXPECT_EQ(core.tasks.State("Active_Disinfect"), tessel::kTaskRunning);
  EXPECT_EQ(core.tasks.StartTask("Updater"), qon::Code(0xA1910007));
  EXPECT_EQ(manager->CanStartAdvancedDisinfection(), 0);
  EXPECT_EQ(Decide(tessel::kAskAdvancedDisinfection), AlertDecision::kHide);
  EXPECT_EQ(Decide(tessel::kAskObjectAction), AlertDecision::kUndecided);
  core.environment->Set(u"ShowNonInteractiveAlerts", u"0");
  EXPECT_EQ(Decide(tessel::kAskAdvancedDisinfection), AlertDecision::kUndecided);
}

TEST_F(ActiveDisinfectionManagerTest, MakesRoomForAnotherUnlessOneWasCompleted) {
  manager->SetSuppressedTaskTypes({{"updater", TaskLaunch::kBoth}});
  for (const auto end : {tessel::kTaskFailed, tessel::kTaskStopped, tessel::kTaskDisabled}) {
    Disinfect();
    core.tasks.Finish("Active_Disinfect", end);
    EXPECT_EQ(manager->CanStartAdvancedDisinfection(), 1);
    EXPECT_EQ(Decide(tessel::kAskAdvancedDisinfection), AlertDecision::kShow);
    EXPECT_EQ(core.tasks.StartTask("Updater"), 0);
    core.tasks.Finish("Updater");
  }
  Disinfect();
  core.tasks.Finish("Active_Disinfect");
  core.tasks.Finish("Active_Disinfect", tessel::kTaskDisabled);  // now nobody may start it
  EXPECT_EQ(core.tasks.StartTask("Updater"), qon::Code(0xA1910007));
  // The order matters: a restart of the service has to find the disinfection still done, and only
  // the restart of the machine after it clears that.
  for (const bool isMachineRestarted : {false, true}) {
    Restart();
    core.Signals().OnStartup(isMachineRestarted);
    EXPECT_EQ(manager->IsDisinfectionDone(), !isMachineRestarted);
    EXPECT_EQ(manager->CanStartAdvancedDisinfection(), isMachineRestarted);
  }
}

TEST_F(ActiveDisinfectionManagerTest, RemembersWhatIsDueAfterTheRestart) {
  core.Signals().OnStartup(true);
  EXPECT_EQ(Needs(), "");
  Disinfect();
  EXPECT_EQ(Needs(), "");
  Restart();
  core.Signals().OnStartup(false);  // the service alone
  EXPECT_EQ(Needs(), "");
  // Only now does the disinfection leave work behind; the start with false above must not use up
  // the wait for the reboot.
  core.Signals().OnStartup(true);
  EXPECT_EQ(Needs(), "scan cleanup");
  Restart();
  EXPECT_EQ(Needs(), "scan cleanup");
  manager->ResetOhvCleanupNeed();
  EXPECT_EQ(Needs(), "scan ");
  // The start is enough: the scan is not finished here, yet the need is gone, and the next reboot
  // does not bring it back.
  core.tasks.StartTask("Scan_My_Computer");  // by the user
  Restart();
  core.Signals().OnStartup(true);
  EXPECT_EQ(Needs(), "");
}

TEST_F(ActiveDisinfectionManagerTest, ScansWithTheRecommendedSettingsAndKeepsTheUsersOwn) {
  tessel::cODSSettings users;
  users.value58 = 3;
  users.objects = {{2, u"D:\\"}};
  core.tasks.SetProfileInfo("Scan_My_Computer", users);
  EXPECT_EQ(manager->StartFullScanIfNeeded(), qon::sOk);
  EXPECT_EQ(core.tasks.State("Scan_My_Computer"), tessel::kTaskNeverRan);

  Disinfect();
  core.Signals().OnStartup(true);
  // Each step of the start fails once in turn. The need for the scan has to outlast these
  // failures, or the scan would be lost with the first one.
  for (const char* call : {"GetProfileInfo Scan_My_Computer", "GetSettingsByLevel Scan_My_Computer",
                           "Start Scan_My_Computer"}) {
    core.tasks.SetResult(call, qon::eAccessDenied);
    manager->StartFullScanIfNeeded();
    core.tasks.SetResult(call, 0);
    EXPECT_EQ(Needs(), "scan cleanup") << call;
  }
  manager->StartFullScanIfNeeded();
  EXPECT_EQ(Needs(), "cleanup");
  tessel::cODSSettings running;
  core.tasks.GetTaskInfo(core.tasks.Profile("Scan_My_Computer").m_nRuntimeId, running);
  EXPECT_EQ(running.value58, 15u);
  EXPECT_EQ(running.options[2] + running.options[3] + running.options[4] + running.options[5], 0u);
  tessel::cCfg profile;
  core.tasks.GetProfileInfo("Scan_My_Computer", profile);
  EXPECT_EQ(profile.level, tessel::kSettingsStandard);
  const auto* stored = profile.m_settings.As<tessel::cODSSettings>();
  ASSERT_TRUE(stored);
  EXPECT_EQ(stored->value58, 3u);
  EXPECT_EQ(stored->objects.at(0).name, u"D:\\");
}

// Once the scan runs, its profile cannot be written any more.
TEST_F(ActiveDisinfectionManagerTest, NeverTakesTheRecommendedSettingsForTheUsersOwn) {
  constexpr const char* kWrite = "SetProfileInfo Scan_My_Computer";
  const auto choose = [this](std::uint32_t value) {
    tessel::cODSSettings settings;
    settings.value58 = value;
    core.tasks.SetProfileInfo("Scan_My_Computer", settings);
  };
  const auto chosen = [this] {
    tessel::cODSSettings settings;
    core.tasks.GetProfileInfo("Scan_My_Computer", settings);
    return settings.value58;
  };
  const auto scan = [this] {
    Disinfect();
    core.Signals().OnStartup(true);
    manager->StartFullScanIfNeeded();
    core.tasks.Finish("Scan_My_Computer");
    core.tasks.Finish("Active_Disinfect");
  };
  // Refuses writes from the moment the scan runs, so the user's settings cannot be put back after
  // the start. The nested call arrives while the first is still under way and must not save the
  // borrowed 15 as the user's value.
  core.Signals().OnTaskStateChanged.Connect([&](const tessel::cProfileBase& task) {
    if (task.name != u"Scan_My_Computer" || task.state != tessel::kTaskRunning) return;
    core.tasks.SetResult(kWrite, qon::eAccessDenied);
    manager->StartFullScanIfNeeded();  // somebody else asks, too
  });
  choose(3);
  scan();
  EXPECT_EQ(chosen(), 15u);
  // The profile still holds 15 when this round begins. Were that saved as the user's own, the 3
  // expected after the restart below would be lost.
  scan();
  EXPECT_EQ(chosen(), 15u);
  core.tasks.SetResult(kWrite, 0);
  Restart();
  core.Signals().OnStartup(false);
  EXPECT_EQ(chosen(), 3u);

  scan();
  core.tasks.SetResult(kWrite, 0);
  // No restart this time: the repeated attempt, due by the clock, has to bring the 3 back.
  clock.Advance(1000);
  EXPECT_EQ(chosen(), 3u);

  scan();
  core.tasks.SetResult(kWrite, 0);
  // The user's new choice replaces the leftover 15. The 3 put aside earlier is then out of date,
  // and the restart must leave the 7 alone.
  choose(7);
  Restart();
  core.Signals().OnStartup(false);
  EXPECT_EQ(chosen(), 7u);
}

TEST_F(ActiveDisinfectionManagerTest, AnswersForTheUserOnlyWhenAskedTo) {
  tessel::cThreatDisinfectionAskAction question;
  question.m_nProcessingMode = 1;
  EXPECT_FALSE(core.Signals().DefaultActionChange(tessel::kAskAdvancedDisinfection, question));
  question.m_bCancelActiveDisinfection = 1;
  // For another question the flag still gives true, but the default action stays 0; the advanced
  // disinfection below gets kCancel.
  EXPECT_TRUE(core.Signals().DefaultActionChange(tessel::kAskObjectAction, question));
  EXPECT_EQ(question.m_nDefaultAction, 0u);
  EXPECT_TRUE(core.Signals().DefaultActionChange(tessel::kAskAdvancedDisinfection, question));
  EXPECT_EQ(question.m_nDefaultAction, tessel::ask_action::kCancel);
  tessel::cAskObjectAction other;
  EXPECT_FALSE(core.Signals().DefaultActionChange(tessel::kAskAdvancedDisinfection, other));

  bool waits = false;
  core.Signals().AlertCustomization(question, tessel::kAskObjectAction, nullptr, &waits);
  EXPECT_FALSE(waits);
  core.Signals().AlertCustomization(question, tessel::kAskAdvancedDisinfection, nullptr, &waits);
  EXPECT_TRUE(waits);
}

}  // namespace
}  // namespace bl
