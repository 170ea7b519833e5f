/*
 * Sends ready and disconnected signals to the provider and compares its list and the events that a
 * subscriber notes, both turned into text. The fake machine supplies the processes, and events
 * arrive through background tasks, so the log is read after core.WaitForTasks(). The last tests
 * check the order of events and that a subscriber that hangs does not hold up another.
 */
#include "ui_sessions_provider.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <latch>

#include "platform/testing/machine.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;

std::string Text(const UiSessionInfo& session) {
  return std::to_string(session.processId) + " in " + std::to_string(session.sessionId) + " of " +
         session.userSid;
}

struct Listener final : qon::Object<IUiSessionEvents> {
  result_t OnUiSessionStarted(const UiSessionInfo& session) override {
    return Note("started " + Text(session));
  }
  result_t OnUiSessionStopped(const UiSessionInfo& session) override {
    return Note("stopped " + Text(session));
  }
  result_t Note(std::string event) {
    // Noted first, so that the event is in the log by the time onEvent wakes a waiting test.
    log.push_back(std::move(event));
    if (onEvent) onEvent();
    return qon::sOk;
  }
  std::vector<std::string> log;
  std::function<void()> onEvent;
};

class UiSessionsProviderTest : public ::testing::Test {
 protected:
  UiSessionsProviderTest() {
    const windows::Sid user = machine->sessions.at(0).user;
    machine->processes.push_back({.id = 88, .sessionId = 1, .user = user});
    machine->processes.push_back({.id = 99, .sessionId = 2, .user = user});
    provider->Subscribe(listener.Get());
  }

  std::vector<std::string> List() {
    std::vector<UiSessionInfo> sessions;
    EXPECT_EQ(provider->GetSessions(sessions), qon::sOk);
    std::vector<std::string> texts;
    for (const UiSessionInfo& session : sessions) texts.push_back(Text(session));
    return texts;
  }

  fake::Machine machine;
  TestCore core;
  const qon::objptr_t<Listener> listener = qon::MakeObject<Listener>();
  const qon::objptr_t<UiSessionsProvider> provider =
      MakeLogic<UiSessionsProvider>(core.Environment());
};

TEST_F(UiSessionsProviderTest, ListsWhoIsThereWithSessionAndUser) {
  core.Signals().OnGuiReady(99);
  core.Signals().OnGuiReady(88);
  // A second signal for the same process adds a second entry. One disconnection takes out only the
  // first of them, and 7, which was never listed, causes no event.
  core.Signals().OnGuiReady(99);
  const std::string first = "88 in 1 of S-1-5-21-1-2-3-1001";
  const std::string second = "99 in 2 of S-1-5-21-1-2-3-1001";
  EXPECT_THAT(List(), ElementsAre(second, first, second));
  core.Signals().OnGuiDisconnected(99);
  core.Signals().OnGuiDisconnected(7);
  EXPECT_THAT(List(), ElementsAre(first, second));
  core.WaitForTasks();
  EXPECT_THAT(listener->log, ElementsAre("started " + second, "started " + first,
                                         "started " + second, "stopped " + second));
}

TEST_F(UiSessionsProviderTest, ListsAProcessThatIsGoneWithWhatIsKnown) {
  machine->processes.back().terminated = true;
  core.Signals().OnGuiReady(99);
  core.WaitForTasks();
  // No session number was found, which leaves the largest 32-bit value, 4294967295, and an empty
  // SID.
  EXPECT_THAT(List(), ElementsAre("99 in 4294967295 of "));
  EXPECT_THAT(listener->log, ElementsAre("started 99 in 4294967295 of "));
  EXPECT_THAT(core.tracer->Text(), HasSubstr("300 bl\t[UiSessionsProvider]\tCheckResultFailed"));
}

using UiSessionsProviderThreads = UiSessionsProviderTest;

TEST_F(UiSessionsProviderThreads, TellsTheEndOfASessionAfterItsBeginning) {
  constexpr int kSessions = 200;
  for (int i = 0; i < kSessions; ++i) {
    core.Signals().OnGuiReady(88);
    core.Signals().OnGuiDisconnected(88);
  }
  core.WaitForTasks();
  // Each round gives two events, 400 in all, with starts at even places and stops at odd ones. A
  // shorter log must end the test here, before the loop reads past its end.
  ASSERT_EQ(listener->log.size(), 2u * kSessions);
  for (int i = 0; i < 2 * kSessions; ++i) {
    EXPECT_THAT(listener->log[i], ::testing::StartsWith(i % 2 ? "stopped" : "started"));
  }
}

struct HangingListener final : qon::Object<IUiSessionEvents> {
  result_t OnUiSessionStarted(const UiSessionInfo&) override { return goOn.wait(), qon::sOk; }
  std::latch goOn{1};
};

TEST_F(UiSessionsProviderThreads, TellsTheOthersWhileOneSubscriberHangs) {
  const auto hanging = qon::MakeObject<HangingListener>();
  // Subscribed again after the hanging one, so that it would be kept waiting if subscribers were
  // told in turn.
  provider->Unsubscribe(listener.Get());
  provider->Subscribe(hanging.Get());
  provider->Subscribe(listener.Get());
  std::latch told{2};
  listener->onEvent = [&] { told.count_down(); };
  core.Signals().OnGuiReady(88);
  core.Signals().OnGuiDisconnected(88);
  told.wait();
  // Needed before WaitForTasks(), which would otherwise wait for the hanging call for ever.
  hanging->goOn.count_down();
  core.WaitForTasks();
}

}  // namespace
}  // namespace bl
