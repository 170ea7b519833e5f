#include "crash_once_in_100_years.h"

#include <gmock/gmock.h>
#include <sys/mman.h>

#include "memory_pattern.h"
#include "platform/testing/clock.h"
#include "platform/testing/guarded_memory.h"
#include "platform/testing/machine.h"
#include "platform/testing/process_memory.h"
#include "platform/windows/process_end.h"
#include "wud_platform/src/bl_lib/testing/fake_scheduler.h"

namespace bl {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;
constexpr std::uint64_t kMinute = 60'000;

class CrashOnceIn100YearsTest : public ::testing::Test {
 protected:
  CrashOnceIn100YearsTest() {
    core.Provide<IScheduler>(qon::MakeObject<FakeScheduler>(core));
    machine->Part<windows::ProcessEnd>().instead = [this](std::uint32_t marker) {
      markers.push_back(marker);
    };
  }
  std::vector<void*> Memories() { return machine->Part<fake::GuardedMemories>().data; }
  // As a broken memory does.
  void ChangeOneBit() {
    void* const data = Memories().at(0);
    ASSERT_EQ(mprotect(data, sizeof(MemoryPattern), PROT_READ | PROT_WRITE), 0);
    static_cast<std::uint8_t*>(data)[77] ^= 1;
  }

  fake::StoppedClock clock;
  fake::Machine machine;
  TestCore core;
  std::vector<std::uint32_t> markers;
  qon::objptr_t<CrashOnceIn100Years> logic = MakeLogic<CrashOnceIn100Years>(core.Environment());
};

TEST_F(CrashOnceIn100YearsTest, FindsMemoryThatChangesByItself) {
  const struct {
    bool mayLockMemory;
    std::uint64_t interval;
  } cases[] = {{true, 10 * kMinute}, {false, kMinute}};
  for (const auto& c : cases) {
    machine->Part<fake::ProcessMemory>().mayHavePrivileges = c.mayLockMemory;
    logic = MakeLogic<CrashOnceIn100Years>(core.Environment());
    core.Signals().OnStartup(true);
    core.Signals().OnStartup(true);
    EXPECT_EQ(Memories().size(), 1u);
    clock.Advance(c.interval);
    EXPECT_THAT(markers, IsEmpty());
    ChangeOneBit();
    clock.Advance(c.interval - 1);
    EXPECT_THAT(markers, IsEmpty());
    clock.Advance(1);
    EXPECT_THAT(std::exchange(markers, {}), ElementsAre(0x84A7B94B));
    logic = nullptr;
    EXPECT_THAT(Memories(), IsEmpty());
  }
}

TEST_F(CrashOnceIn100YearsTest, DrawsOnceAnHour) {
  core.Signals().OnStartup(true);
  EXPECT_THAT(core.calls->Take(), ElementsAre("SetSimpleSchedule 0x84a7b94a 3600 600"));
  EXPECT_TRUE(IsCrashDraw(0));
  EXPECT_TRUE(IsCrashDraw(876'000));
  EXPECT_FALSE(IsCrashDraw(875'999));
  core.Signals().OnScheduledEvent(1);
  EXPECT_THAT(markers, IsEmpty());
}

}  // namespace
}  // namespace bl
