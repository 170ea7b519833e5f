#include "stop_watchdog.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "common/product_version_info.h"
#include "platform/testing/diagnostics_switches.h"
#include "platform/testing/host.h"
#include "platform/testing/machine.h"
#include "platform/windows/registry.h"
#include "wud_platform/bl/module_tracer.h"

namespace bl {
namespace {

constexpr std::uint32_t kReportHungStop = 1;

class StopWatchdogThreads : public ::testing::Test {
 protected:
  StopWatchdogThreads() {
    SetModuleTracer(host.tracer);
    host.Get<fake::DiagnosticsSwitches>().Report(kReportHungStop, 1);
  }
  ~StopWatchdogThreads() { SetModuleTracer(nullptr); }

  void WaitForTrace(const char* text) {
    while (host.tracer->Text().find(text) == std::string::npos) std::this_thread::yield();
  }

  fake::Machine machine;
  fake::Host host;
};

TEST_F(StopWatchdogThreads, ReportAStopThatTakesTooLong) {
  StopWatchdog watchdog(std::chrono::milliseconds(0), host.Locator());
  WaitForTrace("The product does not stop");
}

TEST_F(StopWatchdogThreads, EndWithAStopThatIsInTime) {
  { StopWatchdog watchdog(std::chrono::hours(1), host.Locator()); }
  EXPECT_EQ(host.tracer->Text(), "");
}

TEST_F(StopWatchdogThreads, LeaveADumpWhereTheProductWantsOne) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  windows::RegistryKey key;
  key.Create(windows::HKEY_LOCAL_MACHINE, LoadProductVersionInfo().GetEnvironmentKeyPath());
  key.SetValue(u"EnableBsodAsserts", windows::RegistryValue::Text(u"1"));
  EXPECT_EXIT(
      {
        StopWatchdog watchdog(std::chrono::milliseconds(0), host.Locator());
        WaitForTrace("never written");
      },
      ::testing::KilledBySignal(SIGABRT), "");
}

}  // namespace
}  // namespace bl
