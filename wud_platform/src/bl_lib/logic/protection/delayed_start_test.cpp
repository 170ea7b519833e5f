#include "delayed_start.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "av_engine_startup_monitor.h"
#include "platform/tessel/messages.h"
#include "protection_start_controller.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl {
namespace {

using ::testing::HasSubstr;
using ::testing::Not;

class DelayedStartTest : public ::testing::Test {
 protected:
  DelayedStartTest() {
    core.Register<IAvEngineStartupEventsSubscription>(monitor);
    core.Register<IProtectionStageEventsSubscription>(controller);
    delayedStart = MakeLogic<DelayedStart>(core.Environment(), monitor);
  }
  void RequestStart() { core.tessel.Send(tessel::kProductClass, tessel::kStartDelayedTasks); }

  TestCore core;
  const qon::objptr_t<AvEngineStartupMonitor> monitor =
      MakeLogic<AvEngineStartupMonitor>(core.Environment());
  const qon::objptr_t<ProtectionStartController> controller =
      MakeLogic<ProtectionStartController>(core.Environment());
  qon::objptr_t<DelayedStart> delayedStart;
};

TEST_F(DelayedStartTest, WaitsForTheRequestAndTheFirstStage) {
  RequestStart();
  delayedStart->OnStageComplete(LastStage);
  EXPECT_EQ(core.lifeCycle->delayedStarts, 0);
  delayedStart->OnStageComplete(FirstStage);
  EXPECT_EQ(core.lifeCycle->delayedStarts, 1);
  RequestStart();
  EXPECT_EQ(core.lifeCycle->delayedStarts, 2);  // what that means is the life cycle's affair
}

TEST_F(DelayedStartTest, BeginsWithTheRequestWhenProtectionWasFaster) {
  core.tasks.SetResult("GetProfileInfo Protection", qon::eNotReady);
  core.Signals().OnObjectInitDone();  // nothing to wait for: both stages are complete
  EXPECT_EQ(core.lifeCycle->delayedStarts, 0);
  RequestStart();
  EXPECT_EQ(core.lifeCycle->delayedStarts, 1);
}

TEST_F(DelayedStartTest, DoesNotBeginWhileTheProductStops) {
  core.lifeCycle->isStopping = true;
  delayedStart->OnStageComplete(FirstStage);
  RequestStart();
  EXPECT_EQ(core.lifeCycle->delayedStarts, 0);
}

TEST_F(DelayedStartTest, NoticesAnEngineThatStartedBeforeTheRequest) {
  const char* const notice =
      "300 bl\t[DelayedStart]\tAntimalware engine loaded before delayed start";
  core.tessel.Send(tessel::kEngineClass, tessel::kEngineStarted);
  EXPECT_THAT(core.tracer->Text(), HasSubstr(notice));
  core.tracer->Clear();
  RequestStart();
  EXPECT_THAT(core.tracer->Text(), HasSubstr(notice));
  core.tracer->Clear();
  RequestStart();
  EXPECT_THAT(core.tracer->Text(), Not(HasSubstr(notice)));
}

TEST_F(DelayedStartTest, IsNotCreatedWithoutItsEvents) {
  core.Remove<IProtectionStageEventsSubscription>();
  EXPECT_THROW(MakeLogic<DelayedStart>(core.Environment(), monitor),
               qon::CheckResultFailedException);
}

}  // namespace
}  // namespace bl
