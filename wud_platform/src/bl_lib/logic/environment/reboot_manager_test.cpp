/*
 * The tests run the manager with a real scheduler, storage and state provider, on a clock that
 * moves only when told to. Restart plays the next start of the product: manager and storage are
 * made anew and the states emptied, while the scheduler and the stored values live on. The tests
 * set requests, move the clock or signal the end of an update, and then read the state items, the
 * trace or the number of restarts. Work that the manager does asynchronously must be waited for
 * before its results are checked.
 */
#include "reboot_manager.h"

#include <gmock/gmock.h>

#include <latch>
#include <thread>

#include "platform/qon/host_control.h"
#include "platform/tessel/messages.h"
#include "platform/tessel/records/requests.h"
#include "platform/tessel/records/statistics.h"
#include "platform/testing/clock.h"
#include "platform/testing/machine.h"
#include "wud_platform/bl/product_sync_data.h"
#include "wud_platform/src/bl_lib/logic/host/scheduler.h"
#include "wud_platform/src/bl_lib/logic/product_state/product_states_provider.h"
#include "wud_platform/src/bl_lib/logic/settings/persistent_storage.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;

constexpr std::uint64_t kNow = fake::StoppedClock::kDefaultTime;
// Requests are in file time, 600'000'000 units a minute, while the clock advances in milliseconds,
// 60'000 a minute; the two must not be mixed.
constexpr std::uint64_t kFileTimeMinute = 60 * 10'000'000ull;
constexpr std::uint64_t kMinute = 60'000;
// Repeats the manager's own id for the reboot schedule and must change along with it.
constexpr std::uint32_t kOsReboot = 0x67F01BAA;

// The manager takes 1 and 2 for consent to a disturbance and 0 for a refusal.
struct User final : qon::Object<product::IUserNotification> {
  qon::result_t MayDisturb(std::uint32_t& result, std::uint32_t, qon::RecordRef) override {
    return result = answer, qon::sOk;
  }
  std::uint32_t answer = 1;
};

// Counts the attempts, including those for which it returns a failure.
struct RestartControl final : qon::Object<qon::IProductRestartControl> {
  qon::result_t RestartProduct() override { return ++restarts, result; }
  int restarts = 0;
  qon::result_t result = qon::sOk;
};

class RebootManagerTest : public ::testing::Test {
 protected:
  // Scheduler, restart control and answer must be in place before Restart makes the first manager.
  RebootManagerTest() {
    core.Provide<IScheduler>(MakeLogic<Scheduler>(core.Environment()));
    core.Register<qon::IProductRestartControl>(control);
    core.tasks.SetAnswer(tessel::kAskServiceRestart, [this](qon::RecordRef question) {
      EXPECT_NE(std::this_thread::get_id(), clockThread);  // else no schedule runs meanwhile
      // Taken while the question is open, since a successful restart removes the item again.
      itemsWhileAsked = Items();
      question.As<tessel::cServiceRestartQuestion>()->answer = userAgrees;
      return 0;
    });
    Restart();
  }

  // The component as the next start of the product makes it.
  void Restart(StartKind startKind = StartKind::kOrdinary) {
    // The old manager goes first. Otherwise it would still hear the signals, and emptying the
    // states could reach it.
    manager = nullptr;
    ProductStateWriterGuard(states.Get())->RemoveAllItems();
    storage = MakeLogic<PersistentStorage>(core.Environment());
    manager = MakeLogic<RebootManager>(core.Environment(), storage, states, user);
    // Set before the signal, as the manager reads the kind of start while it handles it.
    core.lifeCycle->startKind = startKind;
    EXPECT_EQ(core.Signals().OnObjectInitDone(), qon::sOk);
  }
  std::vector<std::string> Items() {
    std::vector<std::string> items;
    states->GetItems(items);
    return items;
  }
  void SetUpdaterRunning(bool isRunning) {
    ProductSyncDataAccessor(core.Core(), true).GetData().isUpdaterRunning = isRunning;
  }
  void Pass(std::uint64_t milliseconds) {
    clock.Advance(milliseconds);
    // A service restart is tried on another thread, so the clock alone does not bring the result.
    core.WaitForTasks();
  }
  bool IsOsRebootScheduled() {
    return core.Environment().GetScheduler()->GetSchedule(kOsReboot) == qon::sOk;
  }

  // Clock and machine come before the core, so they exist when it is built and outlive it. The
  // manager is declared after what it uses and is destroyed before it.
  fake::StoppedClock clock;
  fake::Machine machine;
  TestCore core;
  const qon::objptr_t<RestartControl> control = qon::MakeObject<RestartControl>();
  const qon::objptr_t<User> user = qon::MakeObject<User>();
  const qon::objptr_t<IProductStates> states = MakeLogic<ProductStatesProvider>(core.Environment());
  qon::objptr_t<IPersistentStorage> storage;
  qon::objptr_t<RebootManager> manager;
  bool userAgrees = true;
  std::vector<std::string> itemsWhileAsked;
  // The thread that builds the fixture also advances the clock, and the scheduler fires on it.
  const std::thread::id clockThread = std::this_thread::get_id();
};

TEST_F(RebootManagerTest, AsksForTheEarliestReboot) {
  manager->SetOsRebootTime(kNow + 20 * kFileTimeMinute);
  manager->SetOsRebootTime(kNow + 30 * kFileTimeMinute);
  // The request for 20 minutes was scheduled and the one for 30 refused; this one is earlier and
  // replaces the schedule.
  manager->SetOsRebootTime(kNow + 10 * kFileTimeMinute);
  EXPECT_TRUE(manager->IsOsRebootRequested());
  // One millisecond short of the ten minutes nothing may show yet.
  clock.Advance(10 * kMinute - 1);
  EXPECT_THAT(Items(), IsEmpty());
  clock.Advance(1);
  EXPECT_THAT(Items(), ElementsAre("UpdateNeedReboot"));
  EXPECT_FALSE(IsOsRebootScheduled());
}

TEST_F(RebootManagerTest, AsksAtOnceForARebootThatIsDue) {
  manager->SetOsRebootTime(kNow);
  EXPECT_THAT(Items(), ElementsAre("UpdateNeedReboot"));
}

TEST_F(RebootManagerTest, ARebootThatIsDueStaysDueUntilItHasHappened) {
  manager->SetOsRebootTime(kNow);
  // Two days later than a request that is due already, so it must be refused.
  manager->SetOsRebootTime(kNow + 2 * 24 * 60 * kFileTimeMinute);
  // Had the manager stored the time itself, it would now lie a day ahead and be scheduled instead
  // of shown.
  clock.SetTime(kNow - 24 * 60 * kFileTimeMinute);
  Restart();
  EXPECT_THAT(Items(), ElementsAre("UpdateNeedReboot"));
  EXPECT_FALSE(IsOsRebootScheduled());
  Restart(StartKind::kAfterReboot);
  EXPECT_THAT(Items(), IsEmpty());
}

TEST_F(RebootManagerTest, ThreatsThatWaitForARebootOutliveTheProduct) {
  ProductStateWriterGuard(states.Get())->AddItem("ThreatsNeedReboot", NotifyNone);
  Restart();
  // The second restart shows that bringing the item back does not use up what was stored.
  Restart();
  EXPECT_THAT(Items(), ElementsAre("ThreatsNeedReboot"));
  Restart(StartKind::kAfterReboot);
  EXPECT_THAT(Items(), IsEmpty());
  // An ordinary start after the reboot must find nothing left, or the item would come back.
  Restart();
  EXPECT_THAT(Items(), IsEmpty());
}

TEST_F(RebootManagerTest, KnowsOfARebootAlsoWhenTheFirstStartAfterItFailed) {
  manager->SetOsRebootTime(kNow);
  ProductStateWriterGuard(states.Get())->AddItem("ThreatsNeedReboot", NotifyNone);
  // The count goes from 0 to 1 while the next start is an ordinary one, so the count alone has to
  // reveal the reboot.
  manager->IncrementRebootsSinceInstall();  // all that this start has done
  Restart();
  EXPECT_THAT(Items(), IsEmpty());
  EXPECT_FALSE(manager->IsOsRebootRequested());
}

TEST_F(RebootManagerTest, ARequestOutlivesTheProductButNotTheReboot) {
  manager->SetOsRebootTime(kNow + 10 * kFileTimeMinute);
  Restart();
  EXPECT_TRUE(manager->IsOsRebootRequested());
  EXPECT_TRUE(IsOsRebootScheduled());
  Restart(StartKind::kAfterReboot);
  EXPECT_FALSE(manager->IsOsRebootRequested());
  EXPECT_FALSE(IsOsRebootScheduled());
  // Well past the requested ten minutes: a schedule left behind would have fired by now.
  clock.Advance(20 * kMinute);
  EXPECT_THAT(Items(), IsEmpty());
}

TEST_F(RebootManagerTest, ARebootTakesTheMarkAway) {
  const struct {
    StartKind startKind;
    std::uint32_t rebootsSinceInstall;
    // In the last two cases the kind of start is the same and only the count tells whether the
    // machine was rebooted.
    bool needsReboot;
  } cases[] = {{StartKind::kOrdinary, 1, true},
               {StartKind::kAfterReboot, 0, false},
               {StartKind::kFirstSinceInstall, 0, true},
               {StartKind::kFirstSinceInstall, 1, false}};
  for (const auto& c : cases) {
    const auto mark = OpenPersistentValue<bool>(storage, "", "NeedReboot", false);
    SetPersistentValue(mark, true);
    manager->SetRebootsSinceInstall(c.rebootsSinceInstall);
    Restart(c.startKind);
    // The flag converts to 1 or 0, the number of items expected.
    EXPECT_EQ(Items().size(), c.needsReboot) << static_cast<int>(c.startKind);
    // Opened again, because Restart has replaced the storage.
    EXPECT_EQ(GetPersistentValue<bool>(OpenPersistentValue<bool>(storage, "", "NeedReboot", false)),
              c.needsReboot);
  }
}

TEST_F(RebootManagerTest, RestartsTheServiceWhenNobodyMinds) {
  manager->SetServiceRestartTime(kNow + 10 * kFileTimeMinute);
  manager->SetServiceRestartTime(kNow + 5 * kFileTimeMinute);  // the first one stands
  SetUpdaterRunning(true);
  // The schedule fires at ten minutes, but the updater is running. At eleven the user refuses to
  // be disturbed, and at twelve he allows it and the service restarts.
  Pass(10 * kMinute);
  EXPECT_THAT(core.tracer->Text(), HasSubstr("Updater in progress"));
  SetUpdaterRunning(false);
  user->answer = 0;
  Pass(kMinute);
  EXPECT_THAT(core.tracer->Text(), HasSubstr("Skip user notification"));
  EXPECT_EQ(control->restarts, 0);
  // Neither failed attempt may have removed the schedule, or there would be no third one.
  EXPECT_TRUE(manager->IsServiceRestartScheduled());

  user->answer = 2;
  Pass(kMinute);
  EXPECT_EQ(control->restarts, 1);
  EXPECT_FALSE(manager->IsServiceRestartScheduled());
  EXPECT_THAT(Items(), IsEmpty());
  // Other users read of it as long as he has not answered.
  EXPECT_THAT(itemsWhileAsked, ElementsAre("ProductNeedRestart"));
}

TEST_F(RebootManagerTest, RestartsTheServiceWhenTheUpdateEnds) {
  // The end of an update without a request must not restart anything, and neither does the request
  // below by itself.
  core.Signals().OnUpdaterTaskFinished();
  manager->SetServiceRestartTime(kNow + 10 * kFileTimeMinute);
  core.WaitForTasks();
  EXPECT_EQ(control->restarts, 0);
  core.Signals().OnUpdaterTaskFinished();
  core.WaitForTasks();
  EXPECT_EQ(control->restarts, 1);
  // Beyond the requested time: the restart that came early has taken the schedule with it.
  clock.Advance(20 * kMinute);
  EXPECT_EQ(control->restarts, 1);
}

TEST_F(RebootManagerTest, ShowsThatARestartOfTheServiceIsDue) {
  const auto restart = [this] {
    // Emptied each time, so that an item left from the round before cannot pass for a new one.
    ProductStateWriterGuard(states.Get())->RemoveAllItems();
    manager->SetServiceRestartTime(kNow);
    core.Signals().OnUpdaterTaskFinished();
    core.WaitForTasks();
  };
  // Three ways to get no restart follow: the user refuses, the restart fails, and there is no
  // restart control. The item must stay in each.
  userAgrees = false;
  restart();
  EXPECT_THAT(Items(), ElementsAre("ProductNeedRestart"));
  EXPECT_EQ(control->restarts, 0);
  userAgrees = true;
  control->result = qon::eNotReady;
  restart();
  EXPECT_THAT(Items(), ElementsAre("ProductNeedRestart"));
  core.Remove<qon::IProductRestartControl>();
  restart();
  EXPECT_THAT(Items(), ElementsAre("ProductNeedRestart"));
}

// One user has left with the question on his screen, and updates go on.
TEST_F(RebootManagerTest, AsksEachUserOnceAtATimeAndNobodyAgainWhoHasAnswered) {
  // The first latch tells the test that the question is open; the second keeps it open until the
  // test lets go.
  std::latch isLeftOpen(1), isBack(1);
  std::atomic<int> questions{0};
  core.tasks.SetAnswer(tessel::kAskServiceRestart, [&](qon::RecordRef) {
    if (++questions == 1) {
      isLeftOpen.count_down();
      isBack.wait();
    }
    return 0;
  });
  // Counts the trace lines that mark the end of an asynchronous try of the manager.
  const auto countTries = [this] {
    const std::string text = core.tracer->Text(),
                      end = "[RebootManager]\tAsync execution completed";
    std::size_t count = 0;
    for (auto at = text.find(end); at != text.npos; at = text.find(end, at + 1)) ++count;
    return count;
  };
  const auto update = [&] {
    // Taken before the signal, so the loop below waits for the try that this update has started.
    // Waiting for tasks in general could hang on the question that is still open.
    const std::size_t before = countTries();
    manager->SetServiceRestartTime(kNow);
    core.Signals().OnUpdaterTaskFinished();
    while (countTries() == before) std::this_thread::yield();
  };
  update();
  isLeftOpen.wait();
  // Three more updates in the same session must not add a second question to the open one.
  for (int i = 0; i < 3; ++i) update();
  EXPECT_EQ(questions, 1);
  // Another user sits at the console now and gets a question of his own, though the first is still
  // open.
  machine->consoleSession = machine->consoleSession + 1;
  update();
  while (questions != 2) std::this_thread::yield();
  isBack.count_down();
  // After both have answered, ten more minutes must bring no third question; the item stays, as
  // nobody has agreed.
  Pass(10 * kMinute);
  EXPECT_EQ(questions, 2);
  EXPECT_THAT(Items(), ElementsAre("ProductNeedRestart"));
}

TEST_F(RebootManagerTest, CountsReboots) {
  EXPECT_EQ(manager->GetFirstStartInUserMode(), ~0ull);
  EXPECT_EQ(manager->IncrementRebootsSinceInstall(), 1u);
  EXPECT_EQ(manager->IncrementRebootsSinceInstall(), 2u);
  EXPECT_EQ(manager->IncrementRebootsInUserMode(), 1u);
  // The counts must come from storage, as the manager that made them is gone.
  Restart();
  tessel::cBLBaseStatistics statistics;
  core.Signals().CollectStatistics(statistics);
  EXPECT_EQ(statistics.rebootsSinceInstall, 2u);
  EXPECT_EQ(statistics.rebootsInUserMode, 1u);
}

}  // namespace
}  // namespace bl
