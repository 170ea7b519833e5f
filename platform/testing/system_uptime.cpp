/*
 * Reports uptimes as the distance between the process's clock and ticks that a test may set.
 */
#include "platform/testing/system_uptime.h"

#include "platform/testing/host_service.h"
#include "platform/windows/clock.h"

namespace fake {
namespace {

const HostService<SystemUptime, system_services::ISystemUptime> kService;

// Milliseconds become units of 100 ns: 2000 ms give 20,000,000. The tick must not lie after now,
// as the difference is unsigned.
std::uint64_t Since(std::uint64_t tick) { return (windows::GetTickCount64() - tick) * 10'000; }

}  // namespace

SystemUptime::SystemUptime() = default;
SystemUptime::~SystemUptime() = default;

qon::result_t SystemUptime::GetUptimeFromBoot(std::uint64_t& uptime) {
  // The time is written even when result is a failure.
  return uptime = Since(bootTick), result;
}
qon::result_t SystemUptime::GetUptimeFromWakeup(std::uint64_t& uptime) {
  return uptime = Since(wakeupTick), result;
}

}  // namespace fake
