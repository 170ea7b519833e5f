#include "memory_management_logic.h"

#include <gmock/gmock.h>

#include "platform/tessel/messages.h"
#include "platform/testing/clock.h"
#include "platform/testing/drive_root.h"
#include "platform/testing/machine.h"
#include "platform/testing/process_memory.h"
#include "platform/testing/system_uptime.h"
#include "platform/windows/clock.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl {
namespace {

constexpr std::uint64_t kSecond = 1000, kMinute = 60 * kSecond;

class MemoryManagementTest : public ::testing::Test {
 protected:
  MemoryManagementTest() {
    SetUptime(kMinute);
    core.calls->Take();  // what its making did
  }

  void SetUptime(std::uint64_t milliseconds) {
    core.Get<fake::SystemUptime>().bootTick = windows::GetTickCount64() - milliseconds;
  }
  void SetWorkingSet(std::uint64_t bytes) {
    machine->Part<fake::ProcessMemory>().now = {.workingSet = bytes};
  }
  void ChangeState(const char16_t* type) {
    tessel::cProfileBase profile;
    profile.type = type;
    core.Signals().OnTaskStateChanged(profile);
  }
  // How often the pages were given back while the time passed.
  std::ptrdiff_t CountTrims(std::uint64_t milliseconds) {
    clock.Advance(milliseconds);
    core.WaitForTasks();
    return std::ranges::count(calls = core.calls->Take(), "EmptyWorkingSet");
  }

  fake::StoppedClock clock;
  TestCore core;
  fake::Machine machine{core.calls};
  std::vector<std::string> calls;
  const qon::objptr_t<MemoryManagementLogic> memory =
      MakeLogic<MemoryManagementLogic>(core.Environment());
};

TEST_F(MemoryManagementTest, TrimsAfterTheStartAndWhenTheProcessHasGrown) {
  SetWorkingSet(100);
  core.Signals().OnStartupDelayed();
  EXPECT_EQ(CountTrims(44 * kSecond), 0);
  EXPECT_EQ(CountTrims(kSecond), 1);
  EXPECT_THAT(calls, ::testing::Contains("FlushModifiedPages"));
  EXPECT_THAT(calls, ::testing::Contains(::testing::EndsWith("\\ztdw.exe")));
  SetWorkingSet(140);
  EXPECT_EQ(CountTrims(10 * kMinute), 0);
  SetWorkingSet(141);
  EXPECT_EQ(CountTrims(10 * kMinute), 1);
  core.Signals().OnStop();
  EXPECT_EQ(CountTrims(60 * kMinute), 0);
}

TEST_F(MemoryManagementTest, TrimsAfterScansAndUpdatesUnlessTheMachineHasJustStarted) {
  const struct {
    std::uint64_t uptime;
    const char16_t* type;
    std::ptrdiff_t now, later;
  } cases[] = {
      {9 * kMinute, u"ods", 0, 0},   {9 * kMinute, u"updater", 0, 0},
      {10 * kMinute, u"ods", 1, 0},  {10 * kMinute, u"updater", 1, 1},
      {10 * kMinute, u"hips", 0, 0},
  };
  for (const auto& c : cases) {
    SetUptime(c.uptime);
    ChangeState(c.type);
    EXPECT_EQ(CountTrims(0), c.now);
    EXPECT_EQ(CountTrims(10 * kSecond), c.later);
  }
}

TEST_F(MemoryManagementTest, FetchesTheHelperAfterTheMachineWakesUp) {
  fake::DriveRoot drives;
  std::u16string path;
  core.environment->Expand(u"%ProductRoot%\\ztdw.exe", path);
  drives.Write(path, "program");
  core.tessel.Send(tessel::kMachineEventsClass, tessel::kPowerEvent,
                   tessel::cPowerEvent{tessel::PowerEvent::kResume});
  EXPECT_EQ(CountTrims(29 * kSecond), 0);
  EXPECT_THAT(calls, ::testing::IsEmpty());
  EXPECT_EQ(CountTrims(kSecond), 0);
  EXPECT_THAT(calls, ::testing::Contains("ReadProgram"));
}

}  // namespace
}  // namespace bl
