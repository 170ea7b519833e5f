#include "protection_start_controller.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/testing/clock.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;

struct Stages final : qon::Object<IProtectionStageEvents> {
  result_t OnStageComplete(std::uint32_t stage) override {
    stages.push_back(stage);
    return qon::sOk;
  }
  std::vector<std::uint32_t> Take() { return std::exchange(stages, {}); }
  std::vector<std::uint32_t> stages;
};

tessel::cProfileTree Task(const char16_t* name, bool isSecondStage = false,
                          std::uint32_t state = tessel::kTaskAwaitsStart) {
  tessel::cProfileTree task;
  task.name = name;
  task.state = state;
  task.m_cfg.enabled = 1;
  task.m_cfg.secondStage = isSecondStage;
  return task;
}

class ProtectionStart : public ::testing::Test {
 protected:
  // Replaces the children of "Protection".
  void Begin(std::vector<tessel::cProfileTree> tasks) {
    tessel::cProfileTree protection = Task(u"Protection");
    protection.children = std::move(tasks);
    core.tasks.AddProfile("Product", protection);
    controller->Subscribe(stages.Get());
    core.Signals().OnObjectInitDone();
  }
  void Report(const char16_t* task, std::uint32_t state) {
    core.Signals().OnTaskStateChanged(Task(task, false, state));
  }
  void Preprocess(const char16_t* task, result_t result) {
    core.Signals().OnTaskPreprocessed(Task(task), {}, result);
  }
  std::uint32_t Completed() {
    std::uint32_t stage = 99;
    EXPECT_EQ(controller->GetCompletedStage(stage), qon::sOk);
    return stage;
  }

  fake::StoppedClock clock;
  TestCore core;
  const qon::objptr_t<ProtectionStartController> controller =
      MakeLogic<ProtectionStartController>(core.Environment());
  const qon::objptr_t<Stages> stages = qon::MakeObject<Stages>();
};

TEST_F(ProtectionStart, CompletesEachStageWithItsLastTask) {
  EXPECT_EQ(Completed(), 0u);
  Begin({Task(u"File"), Task(u"Web"), Task(u"Firewall", true),
         Task(u"Off", false, tessel::kTaskNeverRan)});
  EXPECT_THAT(stages->Take(), IsEmpty());
  Report(u"File", tessel::kTaskStarting);
  Report(u"Stranger", tessel::kTaskRunning);
  Report(u"File", tessel::kTaskRunning);
  Report(u"Firewall", tessel::kTaskRunning);  // its stage has not begun
  Preprocess(u"Web", qon::sOk);
  EXPECT_THAT(stages->Take(), IsEmpty());
  Preprocess(u"Web", qon::eProhibited);
  EXPECT_THAT(stages->Take(), ElementsAre(1));
  EXPECT_EQ(Completed(), 1u);
  Report(u"Firewall", tessel::kTaskFailed);
  EXPECT_THAT(stages->Take(), ElementsAre(2));
  Report(u"Protection", tessel::kTaskFailed);
  EXPECT_THAT(stages->Take(), IsEmpty());
}

TEST_F(ProtectionStart, CompletesBothStagesWhenThereIsNothingToWaitFor) {
  core.tasks.SetResult("GetProfileInfo Protection", qon::eNotReady);
  Begin({Task(u"File")});
  EXPECT_THAT(stages->Take(), ElementsAre(1, 2));
}

TEST_F(ProtectionStart, WaitsForNobodyWhenProtectionFails) {
  const struct {
    std::function<void()> fail;
    bool isOver;
  } cases[] = {
      {[this] { Report(u"Protection", tessel::kTaskRunning); }, false},
      {[this] { Preprocess(u"Protection", qon::sOk); }, false},
      {[this] { Report(u"Protection", tessel::kTaskDisabled); }, true},
  };
  Begin({Task(u"File"), Task(u"Firewall", true)});
  for (const auto& [fail, isOver] : cases) {
    fail();
    EXPECT_EQ(stages->Take().size(), isOver ? 2u : 0u);
  }
}

TEST_F(ProtectionStart, WaitsForNobodyWhenProtectionIsRefused) {
  Begin({Task(u"File"), Task(u"Firewall", true)});
  Preprocess(u"Protection", qon::eAccessDenied);
  EXPECT_THAT(stages->Take(), ElementsAre(1, 2));
}

// A listener may wait for another thread that asks the controller.
struct AskingListener final : qon::Object<IProtectionStageEvents> {
  result_t OnStageComplete(std::uint32_t stage) override {
    std::jthread([this, stage] {
      std::uint32_t completed = 0;
      controller->GetCompletedStage(completed);
      EXPECT_GE(completed, stage);
    });
    return qon::sOk;
  }
  ProtectionStartController* controller = nullptr;
};

TEST_F(ProtectionStart, WaitsTenMinutesForATaskThatReportsNothing) {
  Begin({Task(u"File"), Task(u"Firewall", true)});
  clock.Advance(86'400'000);  // the user takes his time with the first steps
  EXPECT_EQ(Completed(), 0u);
  core.Signals().OnStartup(true);
  clock.Advance(599'000);
  EXPECT_THAT(stages->Take(), IsEmpty());
  clock.Advance(1'000);
  EXPECT_THAT(stages->Take(), ElementsAre(1, 2));
  EXPECT_THAT(core.tracer->Text(), HasSubstr("Task File has not reported for ten minutes"));
}

TEST_F(ProtectionStart, HoldsNoLockWhileItTellsOfAStageThreads) {
  const auto listener = qon::MakeObject<AskingListener>();
  listener->controller = controller.Get();
  controller->Subscribe(listener.Get());
  Begin({});
  EXPECT_THAT(stages->Take(), ElementsAre(1, 2));
}

}  // namespace
}  // namespace bl
