#include "cost_aware_networking.h"

#include <gmock/gmock.h>

#include <latch>
#include <thread>

#include "platform/tessel/messages.h"
#include "platform/tessel/records/product_settings.h"
#include "platform/tessel/records/requests.h"
#include "platform/testing/bases.h"
#include "platform/testing/clock.h"
#include "platform/testing/machine.h"
#include "platform/testing/network_cost.h"
#include "qon/datetime.h"
#include "wud_platform/src/bl_lib/logic/settings/persistent_storage.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl {
namespace {

using qon::in_file_time::kDay;
using qon::in_file_time::kMillisecond;
using ::testing::ElementsAre;
using ::testing::IsEmpty;
using windows::NetworkCostType;

struct TaskManager final : qon::Object<IResourceSavingTaskManager> {
  qon::result_t EnableMode(const std::string&) override { return Note("hold back"); }
  qon::result_t DisableMode(const std::string&) override { return Note("release"); }
  Connection SubscribeTaskSuppressed(Suppressed handler) override {
    return onSuppressed.Connect(std::move(handler));
  }
  qon::result_t GetSuppressingModes(const std::string&, const std::string&, bool isManual,
                                    std::set<std::string>& modes) override {
    modes = isManual ? manualModes : std::set<std::string>{"CostAwareNetworking"};
    return qon::sOk;
  }
  qon::result_t Note(const char* call) {
    if (std::exchange(isShortOfMemory, false)) throw std::bad_alloc();
    return calls.push_back(call), qon::sOk;
  }

  std::vector<std::string> calls;
  std::set<std::string> manualModes;
  bool isShortOfMemory = false;
  Signal<void(const std::string&, const std::string&)> onSuppressed;
};

struct Updater final : qon::Object<IUpdaterControl> {
  qon::result_t StartUpdater(UpdateStartLevel) override { return ++starts, qon::sOk; }
  std::atomic<int> starts = 0;
};

class CostAwareNetworkingTest : public ::testing::Test {
 protected:
  CostAwareNetworkingTest() {
    core.tasks.SetAnswer(tessel::kAskUseMeteredConnection, [this](qon::RecordRef question) {
      ++questions;
      question.As<tessel::cGuiQuestion>()->answer = userAgrees;
      return answer;
    });
  }

  void Start(NetworkCostType type) {
    SetCost(type);
    core.Signals().OnStartupDelayed();
    core.WaitForTasks();
  }
  void SetCost(NetworkCostType type, std::int32_t error = 0) {
    fake::ChangeNetwork({.type = type}, error);
    core.WaitForTasks();
  }
  void SetLimitsTraffic(bool on) {
    tessel::cBLBaseSettings settings;
    settings.limitTrafficOnMeteredConnections = on;
    core.Signals().OnSettingsChanged(settings, settings);
    core.WaitForTasks();
  }
  qon::objptr_t<CostAwareNetworking> MakeNetworking() {
    return MakeLogic<CostAwareNetworking>(core.Environment(), taskManager, updater,
                                          MakeLogic<PersistentStorage>(core.Environment()));
  }
  std::vector<std::string> Take() { return std::exchange(taskManager->calls, {}); }
  int CountUpdates() {
    taskManager->onSuppressed("updater", "Updater");
    core.WaitForTasks();
    return updater->starts.exchange(0);
  }

  fake::StoppedClock clock;
  fake::Machine machine;
  TestCore core;
  bool userAgrees = true;
  qon::result_t answer = 1;
  int questions = 0;
  const qon::objptr_t<TaskManager> taskManager = qon::MakeObject<TaskManager>();
  const qon::objptr_t<Updater> updater = qon::MakeObject<Updater>();
  qon::objptr_t<CostAwareNetworking> networking = MakeNetworking();
};

TEST_F(CostAwareNetworkingTest, HoldsTasksBackWhileTheConnectionIsPaid) {
  Start(NetworkCostType::kUnrestricted);
  EXPECT_THAT(Take(), IsEmpty());
  const struct {
    NetworkCostType type;
    std::int32_t error;
    std::vector<std::string> calls;
  } changes[] = {
      {NetworkCostType::kFixed, 0, {"hold back"}}, {NetworkCostType::kVariable, 0, {}},
      {NetworkCostType::kUnrestricted, -1, {}},    {NetworkCostType::kUnrestricted, 0, {"release"}},
      {NetworkCostType::kUnknown, 0, {}},          {NetworkCostType::kVariable, 0, {"hold back"}},
  };
  for (const auto& change : changes) {
    SetCost(change.type, change.error);
    EXPECT_EQ(Take(), change.calls) << static_cast<int>(change.type);
  }
  SetLimitsTraffic(false);
  EXPECT_THAT(Take(), ElementsAre("release"));
  SetLimitsTraffic(false);
  EXPECT_THAT(Take(), IsEmpty());
  SetLimitsTraffic(true);
  EXPECT_THAT(Take(), ElementsAre("hold back"));
  core.Signals().OnStop();
  SetCost(NetworkCostType::kUnrestricted);
  EXPECT_THAT(Take(), IsEmpty());
}

// The connection may stay as it is for weeks.
TEST_F(CostAwareNetworkingTest, HoldsTasksBackSoonAfterWhenItCannotAtOnce) {
  Start(NetworkCostType::kUnrestricted);
  taskManager->isShortOfMemory = true;
  SetCost(NetworkCostType::kFixed);
  EXPECT_THAT(Take(), IsEmpty());
  clock.Advance(1000);
  EXPECT_THAT(Take(), ElementsAre("hold back"));
}

TEST_F(CostAwareNetworkingTest, SettingsThatCameBeforeTheStartCount) {
  SetLimitsTraffic(false);
  EXPECT_THAT(Take(), IsEmpty());
  Start(NetworkCostType::kFixed);
  EXPECT_EQ(Take().back(), "release");
}

TEST_F(CostAwareNetworkingTest, ThreadsThatHangDoNotHoldUpTheStop) {
  std::latch begun(1), over(1);
  networking->SubscribePaidConnection([&](bool) {
    begun.count_down();
    over.wait();
  });
  fake::ChangeNetwork({.type = NetworkCostType::kFixed});
  core.Signals().OnStartupDelayed();
  begun.wait();
  std::atomic<bool> hasStopped{false};
  std::jthread stop([&] {
    core.Signals().OnStop();
    hasStopped = true;
  });
  while (!hasStopped) clock.Advance(1000);
  over.count_down();
  core.WaitForTasks();
}

TEST_F(CostAwareNetworkingTest, TheStopWaitsForNoThreadThatTheHostRefuses) {
  struct BusyPool final : qon::Object<qon::IFrameworkThreadPool> {
    qon::result_t Submit(qon::ITask*, std::uint32_t) override { return qon::eOutOfMemory; }
    qon::result_t Stop() override { return qon::sOk; }
  };
  struct BusyHost final : qon::Object<qon::IThreadPoolFactory> {
    qon::result_t Create(const qon::ThreadPoolOptions&, const char*,
                         qon::IFrameworkThreadPool** pool) override {
      return *pool = qon::MakeObject<BusyPool>().Detach(), qon::sOk;
    }
  };
  core.Register<qon::IThreadPoolFactory>(qon::MakeObject<BusyHost>());
  networking = MakeNetworking();
  core.Signals().OnStartupDelayed();
  core.Signals().OnStop();  // the clock stands still
}

TEST_F(CostAwareNetworkingTest, AsksBeforeItUpdatesOldDatabases) {
  const std::uint64_t now = fake::StoppedClock::kDefaultTime;
  Start(NetworkCostType::kFixed);
  const struct {
    std::uint64_t releaseTime;
    int updates;
  } cases[] = {{0, 1}, {now - 2 * kDay, 1}, {now - 2 * kDay + 1, 0}, {now + 3 * kDay, 0}};
  for (const auto& c : cases) {
    core.Get<fake::Bases>().Set({.basesTime = c.releaseTime});
    EXPECT_EQ(CountUpdates(), c.updates) << c.releaseTime;
  }
  core.Get<fake::Bases>().Set({});
  userAgrees = false;
  questions = 0;
  clock.Advance(kDay / kMillisecond);
  EXPECT_EQ(CountUpdates(), 0);
  EXPECT_EQ(questions, 1);
  clock.Advance(kDay / kMillisecond);

  taskManager->manualModes = {"ConnectedStandby"};
  EXPECT_EQ(CountUpdates(), 0);
  taskManager->manualModes.clear();
  SetCost(NetworkCostType::kUnrestricted);
  EXPECT_EQ(CountUpdates(), 0);
  EXPECT_EQ(questions, 1);
}

TEST_F(CostAwareNetworkingTest, AsksOnceADayWhateverTheUserSays) {
  core.Get<fake::Bases>().Set({});
  Start(NetworkCostType::kFixed);
  const struct {
    const char* name;
    qon::result_t answer;
    bool agrees;
    int questions, updates;  // of three tries within a day
  } days[] = {
      {"yes", 1, true, 1, 3},
      {"no", 1, false, 1, 0},
      {"left open", 0, true, 1, 0},
      {"no user interface", 2, true, 3, 0},
      {"gone", qon::eTimeout, true, 3, 0},
  };
  for (const auto& day : days) {
    answer = day.answer;
    userAgrees = day.agrees;
    questions = 0;
    int updates = CountUpdates();
    networking = nullptr;
    networking = MakeNetworking();  // the service restarts
    Start(NetworkCostType::kFixed);
    for (int i = 0; i < 2; ++i) {
      clock.Advance(kDay / kMillisecond / 2 - 1);
      updates += CountUpdates();
    }
    EXPECT_EQ(questions, day.questions) << day.name;
    EXPECT_EQ(updates, day.updates) << day.name;
    clock.Advance(2);
  }
}

TEST_F(CostAwareNetworkingTest, AQuestionThatAnAbsentUserHasLeftOpenKeepsNobodyFromBeingAsked) {
  constexpr std::uint32_t kAnn = 1, kBob = 2;
  std::latch isAsked(1), isBack(1);
  std::atomic<int> asked{0};
  core.tasks.SetAnswer(tessel::kAskUseMeteredConnection, nullptr);
  core.tasks.SetAnswerOfSession(kAnn, [&](qon::RecordRef question) {
    ++asked;
    isAsked.count_down();
    isBack.wait();
    question.As<tessel::cGuiQuestion>()->answer = 1;
    return 1;
  });
  core.tasks.SetAnswerOfSession(kBob, [](qon::RecordRef question) {
    question.As<tessel::cGuiQuestion>()->answer = 1;
    return 1;
  });
  core.Get<fake::Bases>().Set({});
  Start(NetworkCostType::kFixed);
  machine->consoleSession = kAnn;
  taskManager->onSuppressed("updater", "Updater");
  isAsked.wait();
  taskManager->onSuppressed("updater", "Updater");
  machine->consoleSession = kBob;
  taskManager->onSuppressed("updater", "Updater");
  while (updater->starts < 1) std::this_thread::yield();
  // What he has said holds for everybody.
  machine->consoleSession = kAnn;
  taskManager->onSuppressed("updater", "Updater");
  while (updater->starts < 2) std::this_thread::yield();
  isBack.count_down();
  core.WaitForTasks();
  EXPECT_EQ(updater->starts, 3);
  EXPECT_EQ(asked, 1);
}

TEST_F(CostAwareNetworkingTest, AsksAgainHoweverFarTheClockWasAhead) {
  Start(NetworkCostType::kFixed);
  core.Get<fake::Bases>().Set({});
  clock.Advance(365 * kDay / kMillisecond);
  CountUpdates();
  clock.SetTime(fake::StoppedClock::kDefaultTime);
  CountUpdates();
  EXPECT_EQ(questions, 2);
}

// The network may not change again for weeks.
TEST_F(CostAwareNetworkingTest, ReadsACostAgainThatCouldNotBeHad) {
  Start(NetworkCostType::kFixed);
  Take();
  SetCost(NetworkCostType::kFixed, -1);
  SetLimitsTraffic(false);
  EXPECT_THAT(Take(), IsEmpty());
  machine->Part<fake::Network>().error = 0;
  clock.Advance(1000);
  core.WaitForTasks();
  EXPECT_THAT(Take(), ElementsAre("release"));
}

}  // namespace
}  // namespace bl
