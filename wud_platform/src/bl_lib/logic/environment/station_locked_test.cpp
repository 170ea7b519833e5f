/*
 * Drives StationLocked from two sides: the fake machine decides what a look finds, and Tell()
 * sends the session events that the host would. Until an event or the delayed start has set a
 * state, IsStationLocked() looks afresh at each call, so a test may change the machine and ask at
 * once. Afterwards the stored state answers, and a changed machine is noticed only through an
 * event or a later look, which needs the stopped clock to be moved.
 */
#include "station_locked.h"

#include <gmock/gmock.h>

#include "platform/qon/system_info.h"
#include "platform/testing/accounts.h"
#include "platform/testing/clock.h"
#include "platform/testing/desktop.h"
#include "platform/testing/machine.h"
#include "platform/windows/last_error.h"
#include "wud_platform/src/bl_lib/testing/test_environment.h"

namespace bl {
namespace {

using qon::SessionChange;
using ::testing::ElementsAre;
using ::testing::IsEmpty;

class StationLockedTest : public ::testing::Test {
 protected:
  void Tell(SessionChange change) {
    host.Get<fake::SessionEvents>().Fire(&qon::ISessionEvents::OnSessionChange, change);
  }
  // Changes only what a look would find. The station hears nothing of it without Tell().
  void LockConsole(bool locked) { machine->sessions[0].locked = locked; }

  fake::StoppedClock clock;
  fake::Machine machine;
  TestEnvironment host;
  const qon::objptr_t<StationLocked> station = MakeLogic<StationLocked>(host.Environment());
  std::vector<bool> changes;
  // Declared after the vector its handler writes to, so it is destroyed before it.
  const Connection connection =
      station->SubscribeLockStateChanged([this](bool isLocked) { changes.push_back(isLocked); });
};

TEST_F(StationLockedTest, LooksAtTheSessionsOfEveryWindows) {
  // 5.1 is judged by its desktop, the others by their sessions, and 6.1 reads the lock flag the
  // opposite way to 6.2 and 10.0.
  const std::pair<std::uint32_t, std::uint32_t> versions[] = {{5, 1}, {6, 1}, {6, 2}, {10, 0}};
  for (const auto& [major, minor] : versions) {
    for (const bool locked : {true, false}) {
      fake::Machine other;
      other->version = {.major = major, .minor = minor};
      other->sessions[0].locked = locked;
      if (major == 5) other->sessions[0].id = other->consoleSession = 0;  // that of the services
      const auto fresh = MakeLogic<StationLocked>(host.Environment());
      EXPECT_EQ(fresh->IsStationLocked(), locked) << major << "." << minor;
    }
  }
}

TEST_F(StationLockedTest, SomebodyMayWorkFromAfar) {
  machine->sessions.push_back({.id = 7});
  // The first value stands for no session at the console, so the look goes straight to the list.
  // With 1 the locked console is asked first and the list after it. Both ways must find session 7.
  for (const std::uint32_t console : {0xFFFFFFFFu, 1u}) {
    machine->consoleSession = console;
    LockConsole(true);
    EXPECT_FALSE(station->IsStationLocked());
  }
  machine->sessions[1].locked = true;
  EXPECT_TRUE(station->IsStationLocked());
}

TEST_F(StationLockedTest, AFailedLookKeepsNothing) {
  LockConsole(true);
  machine->Part<fake::Desktop>().errors["WTSQuerySessionInformation"] =
      windows::ERROR_ACCESS_DENIED;
  // The failed look counts as not locked for this caller, while the stored state stays unknown.
  EXPECT_FALSE(station->IsStationLocked());
  host.signals->OnStartupDelayed();
  EXPECT_THAT(changes, IsEmpty());
  machine->Part<fake::Desktop>().errors.clear();
  // This answer comes from a look for the caller alone. Subscribers hear of it only when the look
  // begun at the start is retried, a second later.
  EXPECT_TRUE(station->IsStationLocked());
  clock.Advance(1000);
  host.WaitForTasks();
  EXPECT_THAT(changes, ElementsAre(true));
}

// It has missed who came and went until then.
TEST_F(StationLockedTest, LooksAgainOnceItHearsOfSessions) {
  auto& events = host.Get<fake::SessionEvents>();
  // The fixture's own station has subscribed by now, so a second one is needed that is turned
  // away.
  events.Refuse(qon::eNotReady);
  const auto late = MakeLogic<StationLocked>(host.Environment());
  LockConsole(true);
  host.signals->OnStartupDelayed();
  EXPECT_TRUE(late->IsStationLocked());
  // No event reaches the late station, so its stored state stays locked until the subscription
  // succeeds and makes it look again.
  LockConsole(false);
  events.Refuse(qon::sOk);
  clock.Advance(600'000);
  EXPECT_FALSE(late->IsStationLocked());
}

// One user leaves from afar, or is signed out by the other.
TEST_F(StationLockedTest, IsNotLockedWhileAnotherUserWorksOn) {
  for (const bool isConsoleLocked : {false, true}) {
    LockConsole(isConsoleLocked);
    Tell(SessionChange::kLogoff);
    // The logoff first counts as locked. Only the look that follows it can find the console still
    // in use and correct that.
    clock.Advance(1000);
    host.WaitForTasks();
    EXPECT_EQ(station->IsStationLocked(), isConsoleLocked);
  }
}

// Before Windows 7 nothing but the events tells of a user in a session of his own.
TEST_F(StationLockedTest, StaysLockedWhereNobodySeesTheUsersSession) {
  machine->version = {.major = 6, .minor = 0};
  for (const SessionChange change : {SessionChange::kLock, SessionChange::kLogoff}) {
    LockConsole(true);
    Tell(change);
    // Ten minutes, ample for a look after the event. On 6.0 none is planned, so the event's word
    // stands.
    clock.Advance(600'000);
    host.WaitForTasks();
    EXPECT_TRUE(station->IsStationLocked());
    LockConsole(false);
    Tell(SessionChange::kUnlock);
    EXPECT_FALSE(station->IsStationLocked());
  }
}

TEST_F(StationLockedTest, WhatIsToldDuringALookIsNewer) {
  struct SlowSystemInfo : qon::Object<qon::ISystemInfo> {
    result_t GetActiveSessions(std::vector<qon::SessionRecord>&) override {
      // Sends the unlock while the look is still gathering sessions. The empty list then makes the
      // look conclude "locked", which is out of date and must be dropped.
      onLook();
      return qon::sOk;
    }
    std::function<void()> onLook;
  };
  const auto systemInfo = qon::MakeObject<SlowSystemInfo>();
  systemInfo->onLook = [this] { Tell(SessionChange::kUnlock); };
  host.Register<qon::ISystemInfo>(systemInfo);
  // With an unlocked console the look would be content with that and never ask for the list.
  LockConsole(true);
  // The first event looks at once, the second reports a lock and looks later. The unlock must win
  // over both.
  for (const SessionChange change : {SessionChange::kRemoteDisconnect, SessionChange::kLock}) {
    Tell(change);
    clock.Advance(1000);
    host.WaitForTasks();
    EXPECT_FALSE(station->IsStationLocked());
  }
}

TEST_F(StationLockedTest, FollowsTheSessionEvents) {
  const struct {
    SessionChange change;
    bool isConsoleLocked;
    std::vector<bool> told;
  } events[] = {
      {SessionChange::kLock, true, {true}},
      {SessionChange::kLock, true, {}},
      {SessionChange::kConsoleDisconnect, false, {}},
      {SessionChange::kConsoleConnect, false, {false}},
      {SessionChange::kLogoff, true, {true}},
      {SessionChange::kRemoteConnect, false, {false}},
      {SessionChange::kConsoleConnect, true, {}},  // somebody is connected from afar
      {SessionChange::kRemoteDisconnect, true, {true}},
      {SessionChange::kConsoleConnect, false, {false}},
      {SessionChange::kConsoleConnect, true, {}},  // it was back already
      {SessionChange::kLogoff, true, {true}},
      {SessionChange::kLogon, true, {false}},
  };
  for (const auto& event : events) {
    // Must come before the event, as some events look at the machine at once. Others are believed
    // whatever it shows: the last logon unlocks although the console is locked.
    LockConsole(event.isConsoleLocked);
    Tell(event.change);
    EXPECT_EQ(changes, event.told) << static_cast<int>(event.change);
    changes.clear();
  }
  host.signals->OnStop();
  // The station was last unlocked, so this lock would be reported if the events still arrived.
  Tell(SessionChange::kLock);
  EXPECT_THAT(changes, IsEmpty());
}

}  // namespace
}  // namespace bl
