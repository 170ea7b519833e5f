/*
 * Drives a real controller from both sides: the tests raise the core's signals as the task manager
 * would, and fire the updater's events through fakes. What comes of it is read from the settings
 * records the controller fills, from its return values, the trace, the stored values and the
 * signals it raises. Product states and persistent storage are the real components on top of the
 * test core, and the clock stands still until a test moves it. A run that a test has started stays
 * admitted until the test reports its end.
 */
#include "update_controller.h"

#include <gmock/gmock.h>

#include "platform/product/updater_facade.h"
#include "platform/tessel/legacy_bl_service.h"
#include "platform/tessel/property.h"
#include "platform/tessel/records/product_settings.h"
#include "platform/testing/clock.h"
#include "platform/testing/machine.h"
#include "platform/testing/update_events.h"
#include "wud_platform/bl/interfaces/product_state_items.h"
#include "wud_platform/src/bl_lib/logic/product_state/product_states_provider.h"
#include "wud_platform/src/bl_lib/logic/settings/persistent_storage.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl {
namespace {

using product::IComponentEvents;
using product::IUpdateProcessEvents;
using ::testing::ElementsAre;
using ::testing::HasSubstr;

// Must equal the value the controller uses for a time that is not known, since the tests compare
// stored values with it and store it themselves.
constexpr std::uint64_t kNever = ~std::uint64_t{0};

// Turns the requested set of profiles into a word, so that a test can see in the filters which set
// the controller asked for.
struct Filters final : qon::Object<IUpdaterFilters> {
  result_t GetTaskFilters(std::uint32_t whichProfiles, std::u16string& filters) override {
    filters = whichProfiles == kEnabledProfiles ? u"enabled" : u"all";
    return qon::sOk;
  }
};

// Who starts a task from the user interface.
struct User final : tessel::Object {
  // Knows a single property and answers it with 1; for others it reports that they are unknown. A
  // start that is not scheduled and has this requester is taken as one the user waits for.
  result_t AccessProperty(tessel::PropertyId id, tessel::PropertyAccess& access) override {
    std::uint64_t origin = 1;
    return id == 0x2050100E ? tessel::AccessValue(origin, access) : kUnknownProperty;
  }
};

// Members are built in the order of their declaration: the controller comes last because it takes
// the storage and the states and connects to the core, and it is destroyed first. The helpers
// imitate the steps of a task's life, and a test has to call them in a sensible order itself.
class UpdateControllerTest : public ::testing::Test {
 protected:
  // Returns the controller's verdict: sOk admits the task, eNotReady turns it away because the
  // other one is running.
  result_t Start(const char16_t* type, bool isScheduled = false,
                 tessel::Object* requester = nullptr) {
    tessel::cPreprocessStartTaskParams parameters;
    parameters.isScheduled = isScheduled;
    parameters.requester = requester;
    return core.Signals().OnTaskStart(Task(type, tessel::kTaskNeverRan), parameters);
  }
  // Reports that a start came to nothing. The state tells whether the task is running all the same
  // from an earlier start.
  void Refuse(const char16_t* type, std::uint32_t state) {
    core.Signals().OnTaskPreprocessed(Task(type, state), {}, qon::eUnexpected);
  }
  void ChangeState(const char16_t* type, std::uint32_t state) {
    core.Signals().OnTaskStateChanged(Task(type, state));
  }
  static tessel::cProfileBase Task(const char16_t* type, std::uint32_t state) {
    tessel::cProfileBase task;
    task.type = type;
    task.state = state;
    return task;
  }
  // Puts in an old mandatory category first, so that a test can tell a list that was cleared from
  // one that was never touched. The filters start empty, which shows whether the controller has
  // filled in the record at all.
  tessel::cUpdaterSettings Customize(const std::string& task = "Updater",
                                     std::uint32_t direction = tessel::kSettingsToTask) {
    tessel::cUpdaterTaskSettings settings;
    settings.updater.mandatoryCategories = {u"old"};
    core.Signals().OnCustomizeSettings(task, settings, 0, direction, nullptr);
    return settings.updater;
  }
  void SetSelfProtection(bool on) {
    tessel::cBLBaseSettings settings;
    settings.EnableSelfProtection = on;
    core.Signals().OnSettingsApplied(settings);
  }
  // The change is made through a guard that lives until the end of the function, so it is finished
  // when the caller goes on.
  void SetCorrupted(bool on) {
    ProductStateWriterGuard writer(states.Get());
    on ? writer->AddItem(state_item::kBasesCorrupted, NotifyNone)
       : writer->RemoveItem(state_item::kBasesCorrupted);
  }
  template <class T>
  T Stored(const char* name, T missing) {
    // The value comes back as missing if nothing is stored. Tests therefore pass a default that
    // differs from what they expect.
    return GetPersistentValue<T>(OpenPersistentValue<T>(storage, "", name, missing));
  }

  fake::Machine machine;
  fake::StoppedClock clock;
  TestCore core;
  const qon::objptr_t<IProductStates> states = MakeLogic<ProductStatesProvider>(core.Environment());
  const qon::objptr_t<IPersistentStorage> storage =
      MakeLogic<PersistentStorage>(core.Environment());
  const qon::objptr_t<UpdateController> controller = MakeLogic<UpdateController>(
      core.Environment(), storage, qon::objptr_t<IUpdaterFilters>(qon::MakeObject<Filters>()),
      qon::objptr_t<IProductStatesReader>(states));
};

// Goes through the admission rules twice, with the roles of the two tasks swapped the second time.
// Each round must end with neither task admitted, or the first start of the next round would fail.
TEST_F(UpdateControllerTest, NeverLetsUpdateAndRollbackRunTogether) {
  const char16_t* const tasks[] = {u"updater", u"rollbackupdate"};
  for (int i = 0; i < 2; ++i) {
    const char16_t *first = tasks[i], *second = tasks[1 - i];
    EXPECT_EQ(Start(first), qon::sOk);
    // A task does not compete with itself, so a repeated start of the admitted one passes.
    EXPECT_EQ(Start(first), qon::sOk);
    EXPECT_EQ(Start(second), qon::eNotReady);
    // The refused start left the task running, so its admission must stay and the other task still
    // has to wait.
    Refuse(first, tessel::kTaskRunning);  // a second start of what runs
    EXPECT_EQ(Start(second), qon::eNotReady);
    // The second task was never admitted; its refusal must not release the first one.
    Refuse(second, tessel::kTaskNeverRan);
    EXPECT_EQ(Start(second), qon::eNotReady);
    // Now the admitted task is refused and not running either, which frees the place.
    Refuse(first, tessel::kTaskNeverRan);
    EXPECT_EQ(Start(second), qon::sOk);
    // Failure, stop and completion all free the place. Each pass ends with the second task
    // admitted again, as the next pass expects.
    for (const auto end : {tessel::kTaskFailed, tessel::kTaskStopped, tessel::kTaskCompleted}) {
      ChangeState(second, end);
      EXPECT_EQ(Start(first), qon::sOk);
      ChangeState(first, end);
      EXPECT_EQ(Start(second), qon::sOk);
    }
    // Releases the second task for the next round.
    ChangeState(second, tessel::kTaskFailed);
  }
  // Both orders are refused in the loop; one of the two messages is enough here.
  EXPECT_THAT(core.tracer->Text(),
              HasSubstr("500 bl\t[UpdateController]\tDont allow start 1 because competition task 2 "
                        "running"));
  EXPECT_EQ(Start(u"ods"), qon::sOk);
}

// The fixture's controller has already subscribed when the updater begins to refuse, so the count
// stays at 1 after another controller is made. The delayed startup signal makes that one try
// again. The count must then be 2 and not 3, because the first controller must not subscribe
// twice.
TEST_F(UpdateControllerTest, FindsAnUpdaterThatComesLater) {
  auto& updates = core.Get<fake::UpdateEvents>();
  updates.Refuse(qon::eNotReady);
  const auto late = MakeLogic<UpdateController>(
      core.Environment(), storage, qon::objptr_t<IUpdaterFilters>(qon::MakeObject<Filters>()),
      qon::objptr_t<IProductStatesReader>(states));
  EXPECT_EQ(updates.CountSinks(), 1u);  // of the first one
  updates.Refuse(qon::sOk);
  core.Signals().OnStartupDelayed();
  EXPECT_EQ(updates.CountSinks(), 2u);
  EXPECT_EQ(core.Get<fake::ComponentEvents>().CountSinks(), 2u);
}

// Each case starts the updater in a different way and looks at the disk mode it gets. In the last
// one the level given to StartUpdater must win over the start that calls itself scheduled.
TEST_F(UpdateControllerTest, SparesTheDiskUnlessTheUserWaits) {
  User user;
  const struct {
    const char* name;
    std::function<void()> start;
    bool isLowIo;
  } cases[] = {
      {"nobody", [&] { Start(u"updater"); }, true},
      {"the schedule", [&] { Start(u"updater", true, &user); }, true},
      {"the user", [&] { Start(u"updater", false, &user); }, false},
      {"a component for the user",
       [&] {
         controller->StartUpdater(UpdateStartLevel::kUser);
         Start(u"updater", true);
       },
       false},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    c.start();
    EXPECT_EQ(Customize().useLowIoMode, c.isLowIo);
    // The variable overrides the start level in both directions, whatever the case is. It has to
    // be removed again, or it would decide the next case.
    core.environment->Set(u"FastUpdate", u"1");
    EXPECT_FALSE(Customize().useLowIoMode);
    core.environment->Set(u"FastUpdate", u"0");
    EXPECT_TRUE(Customize().useLowIoMode);
    core.environment->Remove(u"FastUpdate");
    // Ends the run, so that its start level does not reach into the next case.
    ChangeState(u"updater", tessel::kTaskCompleted);
  }
}

TEST_F(UpdateControllerTest, StartsAndStopsTheUpdater) {
  EXPECT_EQ(controller->StartUpdaterEx(UpdateStartLevel::kScheduled), qon::sOk);
  EXPECT_EQ(core.tasks.State("Updater"), tessel::kTaskRunning);
  EXPECT_EQ(controller->StopUpdater(), qon::sOk);
  EXPECT_EQ(core.tasks.State("Updater"), tessel::kTaskStopped);
  // Makes the next start fail in the task manager; the caller must learn of it, here as eNotFound.
  core.tasks.SetResult("Start Updater", qon::Code(0x8000D002));
  EXPECT_EQ(controller->StartUpdater(UpdateStartLevel::kUser), qon::eNotFound);
}

// Follows the filters, the bases and the patches through the conditions that change them. The
// steps build on each other: the corrupted state and the connected handler stay in force until the
// end.
TEST_F(UpdateControllerTest, TellsTheUpdaterWhatToBring) {
  EXPECT_EQ(Customize().filters, u"enabled");
  EXPECT_TRUE(Customize().mandatoryCategories.empty());
  EXPECT_THAT(core.tracer->Text(), HasSubstr("\tMandatory categories: <None>\n"));
  SetCorrupted(true);
  EXPECT_EQ(Customize().filters, u"all");
  // Neither name is an update task. The second one differs from the updater's by one letter, so a
  // comparison of the beginning would not do.
  for (const std::string task : {"Scan_My_Computer", "updaters"}) {
    EXPECT_EQ(Customize(task).filters, u"");
  }
  EXPECT_EQ(Customize("Updater", tessel::kSettingsStored).filters, u"");

  EXPECT_TRUE(Customize().updateBases);
  // From here on the core asks for patches only, so the bases are left out.
  core.Signals().UpdateOnlyPatches.Connect([] { return true; });
  EXPECT_FALSE(Customize().updateBases);
  EXPECT_TRUE(Customize().updatePatches);
  // The handler still answers true, but with patches switched off it no longer matters and the
  // bases come back.
  controller->EnableAp(false);
  EXPECT_TRUE(Customize().updateBases);
  EXPECT_FALSE(Customize().updatePatches);
}

// The check is lite at first and becomes thorough with corrupted bases or after a completed
// rollback. A rollback task itself gets the lite check even while the bases are corrupted.
TEST_F(UpdateControllerTest, ChecksThoroughlyWhenTheDatabasesMayBeDamaged) {
  const auto isLite = [this] { return Customize().useLiteConsistencyCheck != 0; };
  EXPECT_TRUE(isLite());
  SetCorrupted(true);
  EXPECT_FALSE(isLite());
  EXPECT_TRUE(Customize("RollbackUpdate").useLiteConsistencyCheck);
  // A completed update does not bring the lite check back while the corrupted state is still
  // present.
  ChangeState(u"updater", tessel::kTaskCompleted);
  EXPECT_FALSE(isLite());
  SetCorrupted(false);
  ChangeState(u"updater", tessel::kTaskFailed);
  EXPECT_TRUE(isLite());
  // A rollback that failed does not call for a thorough check; the completed one below does.
  ChangeState(u"rollbackupdate", tessel::kTaskFailed);
  EXPECT_TRUE(isLite());
  ChangeState(u"rollbackupdate", tessel::kTaskCompleted);
  EXPECT_FALSE(isLite());
  // The completed rollback also wipes the time of the last successful update. The default of 0
  // shows that kNever was really stored.
  EXPECT_EQ(Stored<std::uint64_t>("LastSuccessfulUpdate", 0), kNever);
}

TEST_F(UpdateControllerTest, VerifiesFilesAfterCrashesAndFailures) {
  const auto verifies = [this] { return Customize().verifyLocalFiles != 0; };
  EXPECT_TRUE(verifies());  // anybody may have changed them
  SetSelfProtection(true);
  EXPECT_FALSE(verifies());

  // The clock still shows the default time, and no update has succeeded yet, so the failure
  // counts.
  core.tasks.Finish("Scan_My_Computer", tessel::kTaskFailed);
  EXPECT_TRUE(verifies());
  // One second is needed because failures are compared in whole seconds, and one in the same
  // second as the update would still count.
  clock.Advance(1000);
  ChangeState(u"updater", tessel::kTaskCompleted);
  EXPECT_FALSE(verifies());

  const auto crash = OpenPersistentValue<std::uint64_t>(storage, "", "LastCrash", kNever);
  // This crash is one second older than the update and does not matter.
  SetPersistentValue(crash, fake::StoppedClock::kDefaultTime);
  EXPECT_FALSE(verifies());
  // 20'000'000 units of 100 nanoseconds are two seconds, so this crash is one second younger than
  // the update.
  SetPersistentValue(crash, fake::StoppedClock::kDefaultTime + 20'000'000);
  EXPECT_TRUE(verifies());
  // The crash is still on record, but without the task tree the controller doesn't ask for the
  // check.
  core.tasks.SetResult("GetProfileInfo Product", qon::eUnexpected);
  EXPECT_FALSE(verifies());
}

TEST_F(UpdateControllerTest, PassesOnWhatTheUpdateHasChanged) {
  auto& updater = core.Get<fake::UpdateEvents>();
  std::vector<std::u16string> events;
  core.Signals().OnComponentsPendingInstall.Connect([&] { events.push_back(u"pending"); });
  core.Signals().OnComponentsInstalled.Connect(
      [&](const std::u16string& names) { events.push_back(names); });
  core.Signals().OnUpdateFinished.Connect([&] { events.push_back(u"finished"); });

  product::UpdateReport report;
  report.component = u"info";
  // Only the first two entries count: the third needs no restart and the fourth is of another
  // kind. The names are out of order on purpose, since they must arrive sorted as "a.b".
  report.entries = {{.needsRestart = 1, .kind = 1, .component = u"b"},
                    {.needsRestart = 1, .kind = 1, .component = u"a"},
                    {.needsRestart = 0, .kind = 1, .component = u"unchanged"},
                    {.needsRestart = 1, .kind = 2, .component = u"no component"}};
  updater.Fire(&IUpdateProcessEvents::OnUpdateStarted);
  // The same report comes three times, yet the pending signal must be raised once and each name
  // must appear once.
  for (int i = 0; i < 3; ++i) updater.Fire(&IUpdateProcessEvents::OnUpdateReport, report);
  updater.Fire(&IUpdateProcessEvents::OnUpdateFinished, 1u);
  EXPECT_THAT(events, ElementsAre(u"pending", u"a.b", u"finished"));
  EXPECT_TRUE(Stored("bRollbackAllowed", false));

  events.clear();
  updater.Fire(&IUpdateProcessEvents::OnUpdateStarted);
  // Nothing was reported in this run, so the components of the previous one must not be announced
  // again. This result also takes back the permission to roll back, where 1 had granted it.
  updater.Fire(&IUpdateProcessEvents::OnUpdateFinished, 0x100u);
  EXPECT_THAT(events, ElementsAre(u"finished"));
  EXPECT_FALSE(Stored("bRollbackAllowed", true));
}

// Without a handler an update is allowed. A connected handler's refusal must reach the updater
// unchanged, and only for the component it concerns.
TEST_F(UpdateControllerTest, AsksTheComponentsBeforeOneIsUpdated) {
  const std::u16string name = u"Hotfix";
  IComponentEvents& events = *controller;
  EXPECT_EQ(events.CheckComponentUpdate(name), qon::sOk);
  core.Signals().OnCheckComponentUpdate.Connect(
      [&](const std::u16string& asked) { return asked == name ? qon::eAccessDenied : qon::sOk; });
  EXPECT_EQ(events.CheckComponentUpdate(name), qon::eAccessDenied);
  EXPECT_EQ(events.CheckComponentUpdate(u"other"), qon::sOk);
}

TEST_F(UpdateControllerTest, TellsTheUpdaterWhereToWork) {
  core.environment->Set(u"DataFolder", u"C:\\Data");
  qon::anyptr_t settings{product::UpdaterFacadeSettings()};
  // The settings of another service must stay as they were, even though the record has the right
  // type.
  core.Signals().OnConfigureService("Another", settings);
  EXPECT_EQ(settings.As<product::UpdaterFacadeSettings>()->value16, 0u);
  core.Signals().OnConfigureService("UpdaterFacadeProxyFactory", settings);
  const auto& facade = *settings.As<product::UpdaterFacadeSettings>();
  EXPECT_EQ(facade.value16, 7u);
  EXPECT_EQ(facade.dataFolder, u"C:\\Data");
  EXPECT_EQ(facade.updaterTemporaryFolder, u"C:\\Data\\Updater\\Temporary Files\\temporaryFolder");
}

}  // namespace
}  // namespace bl
