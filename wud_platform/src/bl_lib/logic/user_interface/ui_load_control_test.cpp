/*
 * Runs UiLoadControl against a stopped clock, so that 90 seconds pass at once and limits can be
 * tested to the millisecond. The tests place logons in the past, send the messages of sessions and
 * user interfaces, and compare a log. Ready, gone and completed go into that one log, which makes
 * their order visible. Take() empties it, so an expectation covers what has happened since the
 * last one.
 */
#include "ui_load_control.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <thread>

#include "platform/tessel/messages.h"
#include "platform/testing/clock.h"
#include "platform/testing/machine.h"
#include "platform/testing/system_info.h"
#include "qon/datetime.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;

using qon::in_file_time::kSecond;
constexpr std::uint64_t kNow = fake::StoppedClock::kDefaultTime;

class UiLoadControlTest : public ::testing::Test {
 protected:
  UiLoadControlTest() {
    core.Signals().OnGuiReady.Connect([this](std::uint32_t id) { Note("ready", id); });
    core.Signals().OnGuiDisconnected.Connect([this](std::uint32_t id) { Note("gone", id); });
    control->Subscribe(listener.Get());
  }

  void Note(const std::string& event, std::uint32_t id) {
    log.push_back(event + " " + std::to_string(id));
  }
  std::vector<std::string> Take() { return std::exchange(log, {}); }

  // The first session logged on 1000 seconds ago and must not count beside the later one. A
  // negative number puts the logon of the second into the future.
  void StartSecondsAfterLogon(std::int64_t seconds) {
    machine->sessions = {{.id = 1, .logonTime = kNow - 1000 * kSecond},
                         {.id = 2, .logonTime = kNow - seconds * kSecond}};
    core.Signals().OnStartup(true);
  }
  void Connect(fake::UserInterface& gui) {
    core.tessel.Send(tessel::kLifeCycleClass, tessel::kUserInterfaceConnected, &gui);
  }
  void Disconnect(fake::UserInterface& gui) {
    core.tessel.Send(tessel::kLifeCycleClass, tessel::kUserInterfaceDisconnected, &gui);
  }
  void SendSession(std::uint32_t code, std::uint32_t session) {
    tessel::cBLUserSessionMessage message{code, session};
    core.tessel.Send(tessel::kMachineEventsClass, tessel::kUserSessionEvent,
                     qon::RecordRef(message));
  }
  // 5 and 6 are the codes that OnUserSession tells apart.
  void LogOn(std::uint32_t session) { SendSession(5, session); }
  void LogOff(std::uint32_t session) { SendSession(6, session); }

  struct Listener final : qon::Object<IUiLoadEvents> {
    explicit Listener(std::vector<std::string>& l) : log(l) {}
    result_t OnReadyBootCompleted() override { return log.push_back("completed"), qon::sOk; }
    std::vector<std::string>& log;
  };

  // The order of the members matters: the listener refers to log, and the clock and the machine
  // have to exist before the core and the control, and to outlast them.
  std::vector<std::string> log;
  const qon::objptr_t<Listener> listener = qon::MakeObject<Listener>(log);
  fake::StoppedClock clock;
  fake::Machine machine;
  TestCore core;
  const qon::objptr_t<UiLoadControl> control = MakeLogic<UiLoadControl>(core.Environment());
  fake::UserInterface first{88}, second{99};
};

// A logon 30 seconds ago leaves 60: after 59'999 ms both are still held, one more millisecond
// frees them. The first is held although it connected before the startup. Later it is announced at
// once.
TEST_F(UiLoadControlTest, HoldsUserInterfacesBackFor90SecondsAfterTheLastLogon) {
  Connect(first);
  StartSecondsAfterLogon(30);
  Connect(second);
  clock.Advance(59'999);
  EXPECT_TRUE(control->IsBootInProgress());
  EXPECT_THAT(Take(), IsEmpty());
  clock.Advance(1);
  EXPECT_THAT(Take(), ElementsAre("completed", "ready 88", "ready 99"));
  EXPECT_FALSE(control->IsBootInProgress());
  Disconnect(first);
  Connect(first);
  // A further signal of this kind must not complete the boot a second time.
  core.Signals().OnPostMigrate();
  EXPECT_THAT(Take(), ElementsAre("gone 88", "ready 88"));
  EXPECT_THAT(core.tracer->Text(), HasSubstr("GUI (88 (0x58)) connected"));
}

TEST_F(UiLoadControlTest, WaitsForNothingWithoutARecentLogon) {
  // Exactly the limit: 90 seconds leave nothing to wait for.
  StartSecondsAfterLogon(90);
  EXPECT_THAT(Take(), ElementsAre("completed"));
}

TEST_F(UiLoadControlTest, WaitsForNothingWhenTheSessionsCannotBeTold) {
  // The lookup now fails inside the guarded part of Initialize, which then completes the boot at
  // once.
  core.Remove<qon::ISystemInfo>();
  core.Signals().OnPostInstall(PostInstallReason::kInstall);
  EXPECT_THAT(Take(), ElementsAre("completed"));
}

TEST_F(UiLoadControlTest, WaitsForNothingWithoutATimer) {
  core.Remove<qon::ITimer>();
  StartSecondsAfterLogon(30);
  EXPECT_THAT(Take(), ElementsAre("completed"));
  // The logon reopens the boot, but no wait can be started, so it is completed again straight
  // away.
  LogOn(5);
  EXPECT_THAT(Take(), ElementsAre("completed"));
}

TEST_F(UiLoadControlTest, WaitsTheWholeTimeWhenTheClockWasSetBack) {
  // The logon lies 600 seconds ahead. The wait is 90 seconds all the same, not 690.
  StartSecondsAfterLogon(-600);
  clock.Advance(89'999);
  EXPECT_THAT(Take(), IsEmpty());
  clock.Advance(1);
  EXPECT_THAT(Take(), ElementsAre("completed"));
}

TEST_F(UiLoadControlTest, NeverAnnouncesWhatLeftWhileItWasHeld) {
  fake::UserInterface unknown(0);
  StartSecondsAfterLogon(30);
  Connect(first);
  Connect(unknown);
  // The departure has to be matched with the id remembered from the connection, 88, and not with
  // what the process tells now.
  first.processId = 0;  // it has died, and cannot be asked any more
  Disconnect(first);
  clock.Advance(60'000);
  EXPECT_THAT(Take(), ElementsAre("gone 88", "completed"));
  EXPECT_THAT(core.tracer->Text(), HasSubstr("300 bl\t[UiLoadControl]\tFailed to get GUI PID"));
}

// The logon 600 seconds ago completes the boot at once, and the one of session 5 opens it again.
// The logoff of 4 changes nothing, that of 5 frees the held process before the time is over.
TEST_F(UiLoadControlTest, BeginsAnewWithTheLogonAfterALogoff) {
  StartSecondsAfterLogon(600);
  LogOn(5);
  Connect(first);
  LogOff(4);
  EXPECT_THAT(Take(), ElementsAre("completed"));
  LogOff(5);
  EXPECT_THAT(Take(), ElementsAre("completed", "ready 88"));

  LogOn(6);
  clock.Advance(60'000);
  // Starts the 90 seconds afresh, so the boot ends 150 seconds after the logon of session 6.
  LogOn(7);  // whoever comes meanwhile makes it longer
  clock.Advance(89'999);
  EXPECT_THAT(Take(), IsEmpty());
  clock.Advance(1);
  EXPECT_THAT(Take(), ElementsAre("completed"));
}

TEST_F(UiLoadControlTest, HoldsNothingBackWhileTheProductIsInstalledOrAdapted) {
  Connect(first);
  core.Get<fake::SystemInfo>().isOsExchanged = true;
  // This call completes the boot silently, which is why no "completed" appears in the log below.
  EXPECT_FALSE(control->IsBootInProgress());
  Connect(second);
  EXPECT_THAT(Take(), ElementsAre("ready 99"));
  StartSecondsAfterLogon(30);
  clock.Advance(60'000);
  EXPECT_THAT(Take(), ElementsAre("ready 88"));  // held before that was known

  core.Get<fake::SystemInfo>().isOsExchanged = false;
  core.lifeCycle->isInstallMode = true;
  // In install mode a logon does not reopen the boot, so the next user interface is announced at
  // once.
  LogOn(5);
  Connect(second);
  EXPECT_THAT(Take(), ElementsAre("ready 99"));
}

// Neither the wait that was running nor the one for the new logon may end in an event, even long
// after its time.
TEST_F(UiLoadControlTest, StartsNoTimerOnceTheProductStops) {
  StartSecondsAfterLogon(30);
  core.Signals().OnStop();
  LogOn(5);
  clock.Advance(600'000);
  EXPECT_THAT(Take(), IsEmpty());
}

using UiLoadControlThreads = UiLoadControlTest;

TEST_F(UiLoadControlThreads, AnnouncesTheEndOfAUserInterfaceAfterItsBeginning) {
  StartSecondsAfterLogon(30);
  Connect(first);
  Connect(second);
  // The second one leaves on another thread just as the first one is let go.
  core.Signals().OnGuiReady.Connect([&](std::uint32_t id) {
    // Joined inside the delivery of "ready 88", so the departure of 99 is queued while "ready 99"
    // is still outstanding. It must come after that, and the other thread must not wait for this
    // delivery, or the join would hang.
    if (id == 88) std::thread([&] { Disconnect(second); }).join();
  });
  clock.Advance(60'000);
  EXPECT_THAT(Take(), ElementsAre("completed", "ready 88", "ready 99", "gone 99"));
}

}  // namespace
}  // namespace bl
