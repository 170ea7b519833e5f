#include "update_state.h"

#include <gmock/gmock.h>

#include "platform/testing/clock.h"
#include "platform/testing/machine.h"
#include "wud_platform/bl/interfaces/product_state_items.h"
#include "wud_platform/bl/product_sync_data.h"
#include "wud_platform/src/bl_lib/logic/product_state/product_states_provider.h"
#include "wud_platform/src/bl_lib/logic/settings/persistent_storage.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl {
namespace {

using tessel::ScheduleMode;
using Ids = std::vector<std::u16string>;

constexpr std::uint64_t kNow = fake::StoppedClock::kDefaultTime;

struct Components final : qon::Object<IComponentIdList> {
  result_t GetComponentIds(std::uint32_t whichProfiles, Ids& ids) override {
    EXPECT_EQ(whichProfiles, kEnabledProfiles);
    ids.insert(ids.end(), needed.begin(), needed.end());
    return qon::sOk;
  }
  Ids needed;
};

struct Control final : qon::Object<IUpdaterControl> {
  result_t StartUpdater(UpdateStartLevel level) override {
    EXPECT_EQ(level, UpdateStartLevel::kUser);
    return ++starts, qon::sOk;
  }
  int starts = 0;
};

class UpdateStateTest : public ::testing::Test {
 protected:
  UpdateStateTest() { Restart(); }

  void Restart() {
    state = nullptr;
    storage = MakeLogic<PersistentStorage>(core.Environment());
    state = MakeLogic<UpdateState>(core.Environment(), storage,
                                   qon::objptr_t<IComponentIdList>(components), states,
                                   qon::objptr_t<IUpdaterControl>(control));
    core.Signals().OnObjectInitDone();
  }
  void SetMode(ScheduleMode mode) {
    tessel::cTaskSchedule schedule;
    schedule.mode = mode;
    core.tasks.SetProfileInfo("Updater", schedule);
  }
  void ChangeState(std::uint32_t taskState, const char16_t* type = u"updater",
                   std::uint32_t flags = 0) {
    tessel::cProfileBase task;
    task.type = type;
    task.flags = flags;
    task.state = taskState;
    core.Signals().OnTaskStateChanged(task);
  }
  void Update(const Ids& ids, std::uint32_t result = tessel::kTaskCompleted) {
    ChangeState(tessel::kTaskStarting);
    Bring(ids);
    ChangeState(result);
  }
  void Bring(const Ids& ids) {
    ProductSyncDataAccessor(core.Core(), true).GetData().updateComponentIds = ids;
  }
  void Advance(std::uint64_t milliseconds) {
    clock.Advance(milliseconds);
    core.WaitForTasks();
  }
  void Check() { core.Signals().OnMigrationStateChanged(3, 0); }
  bool NeedsUpdate() {
    bool isPresent = false;
    states->IsItemPresent(state_item::kSomeBasesNeedUpdate, isPresent);
    return isPresent;
  }

  fake::Machine machine;
  fake::StoppedClock clock;
  TestCore core;
  const qon::objptr_t<IProductStates> states = MakeLogic<ProductStatesProvider>(core.Environment());
  const qon::objptr_t<Components> components = qon::MakeObject<Components>();
  const qon::objptr_t<Control> control = qon::MakeObject<Control>();
  qon::objptr_t<IPersistentStorage> storage;
  qon::objptr_t<UpdateState> state;
};

TEST_F(UpdateStateTest, RemembersHowTheLastUpdateEnded) {
  EXPECT_FALSE(state->IsLastUpdateFailed());
  EXPECT_EQ(state->GetLastUpdateTime(), IUpdateState::kNever);
  const struct {
    const char16_t* type;
    std::uint32_t result;
    bool isFailed;
  } steps[] = {{u"updater", tessel::kTaskFailed, true},
               {u"updater", tessel::kTaskStopped, true},
               {u"updater", tessel::kTaskCompleted, false},
               {u"rollbackupdate", tessel::kTaskFailed, true}};
  std::uint64_t now = kNow;
  for (const auto& step : steps) {
    Advance(60'000);
    now += 600'000'000;
    ChangeState(step.result, step.type);
    Restart();
    EXPECT_EQ(state->IsLastUpdateFailed(), step.isFailed);
    EXPECT_EQ(state->GetLastUpdateTime(), now);
  }
  ChangeState(tessel::kTaskCompleted, u"ods");
  ChangeState(tessel::kTaskCompleted, u"updater", /*flags=*/1);  // of the framework itself
  EXPECT_TRUE(state->IsLastUpdateFailed());
}

TEST_F(UpdateStateTest, TellsOfTheEndWhenNothingRunsAnyMore) {
  bool isRunning = true;
  std::uint64_t time = 0;
  core.Signals().OnUpdaterTaskFinished.Connect([&] {
    isRunning = ProductSyncDataAccessor(core.Core(), false).GetData().isUpdaterRunning;
    time = state->GetLastUpdateTime();
  });
  ChangeState(tessel::kTaskStarting);
  EXPECT_TRUE(ProductSyncDataAccessor(core.Core(), false).GetData().isUpdaterRunning);
  ChangeState(tessel::kTaskFailed);
  EXPECT_FALSE(isRunning);
  EXPECT_EQ(time, kNow);
}

// The registry, and whoever changes the schedule then, may take seconds.
TEST_F(UpdateStateTest, HoldsNobodyUpWhileItStoresAndTellsTheEnd) {
  struct Registry final : fake::CallLog {
    void Add(std::string) override { onWrite(); }
    std::function<void()> onWrite;
  };
  int announcements = 0, looks = 0;
  core.Signals().OnProductStateChanged.Connect([&](const auto&) { ++announcements; });
  // A change is announced once nobody holds the product's data any more.
  const auto expectFree = [&] {
    ProductStateWriterGuard(states.Get())->MarkProductStateChanged();
    EXPECT_EQ(announcements, ++looks);
  };
  const auto registry = std::make_shared<Registry>();
  registry->onWrite = expectFree;
  core.Signals().OnUpdaterTaskFinished.Connect(expectFree);
  ChangeState(tessel::kTaskStarting);
  Bring({u"a"});
  machine->calls = registry;
  ChangeState(tessel::kTaskCompleted);
  machine->calls = nullptr;
  EXPECT_GE(looks, 3);
}

TEST_F(UpdateStateTest, AsksForAnUpdateOfWhatIsMissing) {
  SetMode(ScheduleMode::kManual);
  Check();
  EXPECT_FALSE(NeedsUpdate());  // nothing is needed
  components->needed = {u"b", u"a"};
  Check();
  EXPECT_TRUE(NeedsUpdate());

  ChangeState(tessel::kTaskStarting);
  EXPECT_FALSE(NeedsUpdate());
  Bring({u"a", u"b", u"c"});
  Check();
  EXPECT_FALSE(NeedsUpdate());  // on its way
  ChangeState(tessel::kTaskCompleted);
  Restart();
  Check();
  EXPECT_FALSE(NeedsUpdate());
  Update({});  // says nothing of components
  Update({u"x"}, tessel::kTaskFailed);
  Check();
  EXPECT_FALSE(NeedsUpdate());
  Update({u"a"});
  Check();
  EXPECT_TRUE(NeedsUpdate());
}

TEST_F(UpdateStateTest, StartsTheUpdaterItselfIfItMay) {
  SetMode(ScheduleMode::kAutomatic);
  components->needed = {u"a"};
  Check();
  EXPECT_FALSE(NeedsUpdate());
  Advance(19'999);
  EXPECT_EQ(control->starts, 0);
  Advance(1);
  EXPECT_EQ(control->starts, 1);

  ChangeState(tessel::kTaskStarting);
  Check();  // the running update does not bring it
  ChangeState(tessel::kTaskCompleted);
  Advance(20'000);
  EXPECT_EQ(control->starts, 2);
  Update({u"a"});
  Advance(60'000);
  EXPECT_EQ(control->starts, 2);

  components->needed = {u"b"};
  Check();
  core.Signals().OnStop();
  Advance(60'000);
  EXPECT_EQ(control->starts, 2);
}

TEST_F(UpdateStateTest, ChecksWhenATaskIsSwitchedOn) {
  SetMode(ScheduleMode::kManual);
  components->needed = {u"a"};
  const struct {
    const char* profile;
    bool wasOn, isOn, isChecked;
  } cases[] = {{"Firewall", false, true, true},
               {"Firewall", true, true, false},
               {"Firewall", true, false, false},
               {"Product", false, true, false},
               {"Protection", false, true, false}};
  for (const auto& c : cases) {
    ProductStateWriterGuard(states.Get())->RemoveAllItems();
    tessel::cCfg current, settings;
    current.enabled = c.wasOn;
    settings.enabled = c.isOn;
    core.Signals().OnProfileSettingsChanging(c.profile, current, settings);
    Advance(4'999);
    EXPECT_FALSE(NeedsUpdate());
    Advance(1);
    EXPECT_EQ(NeedsUpdate(), c.isChecked) << c.profile;
  }
}

TEST_F(UpdateStateTest, LivesWithoutASchedule) {
  core.tasks.SetResult("GetProfileInfo Updater", qon::eUnexpected);
  components->needed = {u"a"};
  Check();
  Advance(60'000);
  EXPECT_FALSE(NeedsUpdate());
  EXPECT_EQ(control->starts, 0);
}

}  // namespace
}  // namespace bl
