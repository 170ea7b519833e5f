#include "memory_status_watchdog.h"

#include <gmock/gmock.h>

#include "platform/testing/clock.h"
#include "platform/testing/machine.h"
#include "platform/testing/process_memory.h"
#include "wud_platform/src/bl_lib/testing/test_environment.h"

namespace bl {
namespace {

using ::testing::Contains;
using ::testing::IsEmpty;

constexpr std::uint64_t kMinute = 60'000, kGigabyte = 1ull << 30;

class MemoryStatusWatchdogTest : public ::testing::Test {
 protected:
  qon::objptr_t<MemoryStatusWatchdog> Watch(std::u16string modulus = u"1") {
    host.environment->Set(u"MemoryCheckProbabilityModulus", std::move(modulus));
    const auto watchdog = MakeLogic<MemoryStatusWatchdog>(host.Environment());
    host.signals->OnStartupDelayed();
    host.calls->Take();
    return watchdog;
  }
  void SetMemory(bool hasFreeAddresses, std::uint64_t privateUsage) {
    auto& memory = machine->Part<fake::ProcessMemory>();
    memory.hasFreeAddresses = hasFreeAddresses;
    memory.now = {.privateUsage = privateUsage};
  }

  fake::StoppedClock clock;
  TestEnvironment host;
  fake::Machine machine{host.calls};
};

TEST_F(MemoryStatusWatchdogTest, RestartsTheServiceOnceItIsSure) {
  const auto watchdog = Watch();
  SetMemory(false, kGigabyte + 1);
  clock.Advance(3 * kMinute);
  SetMemory(true, kGigabyte + 1);
  clock.Advance(kMinute);
  EXPECT_THAT(host.calls->Take(), IsEmpty());
  SetMemory(false, kGigabyte + 1);
  clock.Advance(2 * kMinute);
  EXPECT_THAT(host.calls->Take(), IsEmpty());
  clock.Advance(kMinute);
  const auto calls = host.calls->Take();
  EXPECT_THAT(calls, Contains("RaiseException 0x42849FD0"));
  EXPECT_EQ(calls.back(), "RestartProduct");
  clock.Advance(10 * kMinute);
  EXPECT_THAT(host.calls->Take(), IsEmpty());
}

TEST_F(MemoryStatusWatchdogTest, NeedsBothSigns) {
  for (const char16_t* modulus : {u"0", u"often"}) {
    const auto watchdog = Watch(modulus);
    SetMemory(false, kGigabyte);
    clock.Advance(10 * kMinute);
    SetMemory(true, 3 * kGigabyte);
    clock.Advance(10 * kMinute);
    EXPECT_THAT(host.calls->Take(), IsEmpty());
    SetMemory(false, 3 * kGigabyte);
    clock.Advance(10 * kMinute);
    EXPECT_THAT(host.calls->Take(), Contains("RestartProduct"));
  }
}

TEST_F(MemoryStatusWatchdogTest, IsOffUnderTheVerifierAndAfterTheStop) {
  SetMemory(false, 3 * kGigabyte);
  machine->globalFlags = 0x100;
  const auto verified = Watch();
  machine->globalFlags = 0;
  clock.Advance(10 * kMinute);
  const auto stopped = Watch();
  host.signals->OnStop();
  clock.Advance(10 * kMinute);
  EXPECT_THAT(host.calls->Take(), IsEmpty());
}

}  // namespace
}  // namespace bl
