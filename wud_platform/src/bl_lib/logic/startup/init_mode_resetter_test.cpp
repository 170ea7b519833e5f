#include "init_mode_resetter.h"

#include <gmock/gmock.h>

#include <future>
#include <thread>

#include "platform/qon/service_hooks.h"
#include "platform/tessel/legacy_bl_service.h"
#include "platform/testing/accounts.h"
#include "platform/testing/clock.h"
#include "platform/testing/machine.h"
#include "wud_platform/bl/product_sync_data.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl {
namespace {

using ::testing::Contains;
using ::testing::ElementsAre;
using ::testing::IsEmpty;

struct Listener final : qon::Object<IInitModeEvents> {
  result_t OnInitModeReset() override { return ++resets, qon::sOk; }
  std::atomic<int> resets{0};
};

class InitModeResetterTest : public ::testing::Test {
 protected:
  InitModeResetterTest() {
    SetInitMode(tessel::BL_INITMODE_INIT);
    core.lifeCycle->isInstallMode = true;
    resetter->Subscribe(listener.Get());
  }
  void SetInitMode(std::uint32_t mode) {
    ProductSyncDataAccessor(core.Core(), true)
        .GetData()
        .GetStateData()
        .Set(&tessel::cBLBaseSettings::InitMode, mode);
  }
  std::uint32_t ModeAfterCustomizing(std::uint32_t direction,
                                     std::uint32_t mode = tessel::BL_INITMODE_INIT) {
    tessel::cProductSettings settings;
    settings.InitMode = mode;
    core.Signals().OnCustomizeSettings("Product", qon::RecordRef(settings), 0, direction, nullptr);
    return settings.InitMode;
  }
  std::future<result_t> AskFromAnotherThread() {
    return std::async(std::launch::async, [this] { return resetter->WaitForInitModeEnd(); });
  }
  void WaitForTrace(const char* text) const {
    while (core.tracer->Text().find(text) == std::string::npos) std::this_thread::yield();
  }

  fake::StoppedClock clock;
  fake::Machine machine;
  TestCore core;
  const qon::objptr_t<Listener> listener = qon::MakeObject<Listener>();
  const qon::objptr_t<InitModeResetter> resetter = MakeLogic<InitModeResetter>(core.Environment());
};
using InitModeResetterThreads = InitModeResetterTest;

TEST_F(InitModeResetterThreads, LetsOneDoTheFirstStepsAndTheOthersWait) {
  std::future<result_t> callers[] = {AskFromAnotherThread(), AskFromAnotherThread(),
                                     AskFromAnotherThread()};
  WaitForTrace("should run init mode actions");  // none of them has any to do after the reset
  EXPECT_EQ(ModeAfterCustomizing(tessel::kSettingsStored), 1u);
  std::vector<std::jthread> resets;
  for (int i = 0; i < 4; ++i) {
    resets.emplace_back([this] { EXPECT_EQ(resetter->ResetInitMode(), qon::sOk); });
  }
  std::multiset<result_t> answers;
  for (auto& caller : callers) answers.insert(caller.get());
  EXPECT_THAT(answers, ElementsAre(0, 1, 1));
  resets.clear();
  EXPECT_THAT(core.calls->Take(), Contains("StartProduct").Times(1));
  EXPECT_EQ(resetter->ResetInitMode(), qon::sOk);  // a second time it does nothing
  core.WaitForTasks();
  EXPECT_EQ(listener->resets, 1);
  EXPECT_EQ(ModeAfterCustomizing(tessel::kSettingsStored), 0u);
  EXPECT_EQ(ModeAfterCustomizing(tessel::kSettingsToTask), 1u);
}

TEST_F(InitModeResetterThreads, LeavesNobodyWaitingWhenTheProductStops) {
  EXPECT_EQ(resetter->WaitForInitModeEnd(), 0);
  auto waiting = AskFromAnotherThread();
  core.lifeCycle->isStopping = true;
  core.Signals().OnStop();
  EXPECT_EQ(waiting.get(), 1);
  EXPECT_EQ(resetter->ResetInitMode(), qon::sOk);
  core.WaitForTasks();
  EXPECT_EQ(listener->resets, 0);
}

TEST_F(InitModeResetterThreads, LeavesTheFirstStepsToWhoeverIsLeft) {
  for (const std::uint32_t processId : {7, 8, 9}) core.Signals().OnGuiReady(processId);
  EXPECT_EQ(resetter->WaitForInitModeEnd(), 0);
  const auto takeFirstSteps = [this] {
    return resetter->WaitForInitModeEnd() == 0 && resetter->ResetInitMode() == qon::sOk;
  };
  auto second = std::async(std::launch::async, takeFirstSteps);
  auto third = std::async(std::launch::async, takeFirstSteps);
  core.Signals().OnGuiDisconnected(7);
  EXPECT_NE(second.get(), third.get());
}

TEST_F(InitModeResetterTest, LeavesTheFirstStepsToTheNextWhenAllUserInterfacesHaveEnded) {
  for (const std::uint32_t processId : {7, 8, 9}) {
    core.Signals().OnGuiReady(processId);
    EXPECT_EQ(resetter->WaitForInitModeEnd(), 0);
    core.Signals().OnGuiDisconnected(processId);
  }
}

TEST_F(InitModeResetterThreads, LeavesTheFirstStepsToWhoeverIsAtTheMachine) {
  for (const std::uint32_t id : {1, 2}) {
    machine->processes.push_back({.id = id + 6, .sessionId = id});
    core.Signals().OnGuiReady(id + 6);
  }
  const auto switchUsers = [this](std::vector<std::uint32_t> sessions) {
    std::vector<windows::Session> present;
    for (const std::uint32_t id : sessions) present.push_back({.id = id});
    machine->sessions = present;  // at once, as others are looking
  };
  const auto tellOfSwitch = [this] {
    core.Get<fake::SessionEvents>().Fire(&qon::ISessionEvents::OnSessionChange,
                                         qon::SessionChange::kConsoleConnect);
  };
  switchUsers({1});
  EXPECT_EQ(resetter->WaitForInitModeEnd(), 0);
  switchUsers({2});
  EXPECT_EQ(resetter->WaitForInitModeEnd(), 0) << "the second user's";
  auto first = AskFromAnotherThread();  // its window was closed
  switchUsers({1, 2});
  tellOfSwitch();
  switchUsers({1});
  tellOfSwitch();
  EXPECT_EQ(first.get(), 0);

  auto second = AskFromAnotherThread();
  switchUsers({1, 2});
  tellOfSwitch();
  EXPECT_EQ(resetter->ResetInitMode(), qon::sOk);
  EXPECT_EQ(second.get(), 1);
}

TEST_F(InitModeResetterThreads, LetsNobodyAtTheMachineWaitForTheAbsent) {
  machine->sessions = {{.id = 2}};
  for (const std::uint32_t id : {1, 2, 3, 4}) {
    machine->processes.push_back({.id = id + 6, .sessionId = id});
    core.Signals().OnGuiReady(id + 6);
  }
  EXPECT_EQ(resetter->WaitForInitModeEnd(), 0) << "the first user's, who has left";
  EXPECT_EQ(resetter->WaitForInitModeEnd(), 0) << "the second user's, who is there";
  std::future<result_t> others[] = {AskFromAnotherThread(), AskFromAnotherThread()};
  machine->sessions = {{.id = 4}};
  core.Get<fake::SessionEvents>().Fire(&qon::ISessionEvents::OnSessionChange,
                                       qon::SessionChange::kConsoleConnect);
  // Nobody knows which of them is the fourth user's.
  for (auto& other : others) EXPECT_EQ(other.get(), 0);
}

TEST_F(InitModeResetterThreads, SeesWhoHasLeftBeforeItHeardOfSessions) {
  auto& events = core.Get<fake::SessionEvents>();
  events.Refuse(qon::eLocked);
  const auto late = MakeLogic<InitModeResetter>(core.Environment());
  machine->sessions = {{.id = 1}, {.id = 2}};
  for (const std::uint32_t id : {1, 2}) {
    machine->processes.push_back({.id = id + 6, .sessionId = id});
    core.Signals().OnGuiReady(id + 6);
  }
  EXPECT_EQ(late->WaitForInitModeEnd(), 0);
  auto second = std::async(std::launch::async, [&] { return late->WaitForInitModeEnd(); });
  WaitForTrace("waiting for init mode end");
  machine->sessions = {{.id = 2}};
  events.Refuse(qon::sOk);
  clock.Advance(600'000);
  EXPECT_EQ(second.get(), 0);
}

TEST_F(InitModeResetterTest, StartsTheProductHoweverOftenThatIsRefused) {
  core.tasks.SetResult("StartProduct", qon::eLocked);
  EXPECT_EQ(resetter->ResetInitMode(), qon::eLocked);
  EXPECT_EQ(resetter->ResetInitMode(), qon::eLocked) << "a user interface tries again";
  core.tasks.SetResult("StartProduct", 0);
  core.calls->Take();
  clock.Advance(1000);
  EXPECT_THAT(core.calls->Take(), Contains("StartProduct"));
  clock.Advance(1'000'000);
  EXPECT_THAT(core.calls->Take(), IsEmpty());
}

TEST_F(InitModeResetterTest, KeepsTheModeWhateverOthersStore) {
  constexpr std::uint32_t kUpgrade = tessel::BL_INITMODE_INIT | tessel::BL_INITMODE_UPGRADE;
  for (const std::uint32_t running : {kUpgrade, 0u}) {
    SetInitMode(running);
    for (const std::uint32_t stored : {0u, 1u}) {
      EXPECT_EQ(ModeAfterCustomizing(tessel::kSettingsStored, stored), running);
      EXPECT_EQ(ModeAfterCustomizing(tessel::kSettingsToTask, stored), stored);
    }
  }
}

TEST_F(InitModeResetterTest, AsksForNothingOutsideOfInitMode) {
  core.lifeCycle->isInstallMode = false;
  EXPECT_EQ(resetter->WaitForInitModeEnd(), 1);
  core.lifeCycle->isInstallMode = true;
  EXPECT_EQ(resetter->WaitForInitModeEnd(), 0);
}

struct Migration final : qon::Object<qon::IMigrationService> {
  result_t IsMigrated() override { return qon::sOk; }
  result_t IsServiceRestartedAfterMigration() override { return isRestarted; }
  result_t isRestarted = qon::sOk;  // not yet
};

TEST_F(InitModeResetterTest, LeavesTheFirstStepsAfterAMigrationToTheNextStart) {
  const auto migration = qon::MakeObject<Migration>();
  core.Register<qon::IMigrationService>(migration);
  EXPECT_EQ(resetter->WaitForInitModeEnd(), 1);
  migration->isRestarted = qon::sFalse;
  EXPECT_EQ(resetter->WaitForInitModeEnd(), 0);
}

}  // namespace
}  // namespace bl
