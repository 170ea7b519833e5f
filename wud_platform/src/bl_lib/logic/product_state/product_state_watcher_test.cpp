#include "product_state_watcher.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/tessel/messages.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl {
namespace {

using State = ProtectionStartupState;

struct Listener final : qon::Object<IProtectionStartupEvents> {
  result_t OnProtectionStarted(State state) override {
    states.push_back(state);
    return qon::sOk;
  }
  std::vector<State> states;
};

TEST(ProductStateWatcherThreads, TellsTheFirstKnownStateOnce) {
  TestCore core;
  const auto watcher = MakeLogic<ProductStateWatcher>(core.Environment());
  const auto listener = qon::MakeObject<Listener>();
  EXPECT_EQ(watcher->Subscribe(listener.Get()), qon::sOk);
  const auto stateAfter = [&](const char16_t* task, std::uint32_t taskState) {
    tessel::cProfileBase profile;
    profile.name = task;
    profile.state = taskState;
    core.tessel.Send(tessel::kTaskMessageClass, tessel::kTaskStateChanged, qon::RecordRef(profile));
    core.WaitForTasks();
    State state;
    EXPECT_EQ(watcher->GetState(state), qon::sOk);
    return state;
  };
  EXPECT_EQ(stateAfter(u"Protection", tessel::kTaskFailed), State::kUnknown);
  EXPECT_EQ(stateAfter(u"File_Monitoring", tessel::kTaskRunning), State::kUnknown);
  EXPECT_EQ(stateAfter(u"Protection", tessel::kTaskRunning), State::kRunning);
  EXPECT_EQ(stateAfter(u"Protection", tessel::kTaskRunningFaulty), State::kRunning);
  EXPECT_THAT(listener->states, ::testing::ElementsAre(State::kRunning));
}

}  // namespace
}  // namespace bl
