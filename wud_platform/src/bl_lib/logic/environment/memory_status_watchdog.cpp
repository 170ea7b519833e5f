#include "memory_status_watchdog.h"

#include <algorithm>
#include <random>

#include "platform/qon/host_control.h"
#include "platform/qon/service_hooks.h"
#include "platform/windows/process_end.h"
#include "platform/windows/process_memory.h"
#include "qon/system.h"
#include "wud_platform/bl/logic_constructor.h"

namespace bl {
namespace {

constexpr std::uint32_t kCheckPeriod = 180'000;       // milliseconds
constexpr std::uint32_t kConfirmationDelay = 60'000;  // milliseconds
constexpr std::uint64_t kProbeMegabytes = 50;
constexpr std::uint64_t kPrivateUsageLimit = 0x40000000;
constexpr std::uint32_t kMemoryExhausted = 0x42849FD0;

}  // namespace

const LogicConstructor kConstructor = Constructs<MemoryStatusWatchdog>(0x9DF4CE44);

MemoryStatusWatchdog::MemoryStatusWatchdog(LogicEnvironment& environment)
    : Logic(environment, "MemoryStatusWatchdog"),
      m_check(GetServiceLocator(), MakeTrackedHandler(&MemoryStatusWatchdog::Check)),
      m_confirmation(GetServiceLocator(), MakeTrackedHandler(&MemoryStatusWatchdog::Confirm)) {
  // The verifier's own needs would be taken for a leak.
  if (qon::IsApplicationVerifierEnabled() || !IsStartWatched()) return;
  Connect(Signals().OnStartupDelayed, &MemoryStatusWatchdog::OnStartupDelayed);
  Connect(Signals().OnStop, &MemoryStatusWatchdog::OnStop);
}

bool MemoryStatusWatchdog::IsStartWatched() const {
  bool isWatched = false;
  Guard([&] {
    const std::uint32_t modulus = GetEnvironmentNumber(u"MemoryCheckProbabilityModulus", 1000);
    isWatched = std::random_device()() % std::max(modulus, 1u) == 0;
  });
  return isWatched;
}

void MemoryStatusWatchdog::OnStartupDelayed() { m_check.Start(kCheckPeriod); }

void MemoryStatusWatchdog::OnStop() {
  m_check.Stop();
  m_confirmation.Stop();
}

bool MemoryStatusWatchdog::IsMemoryExhausted() const {
  if (windows::CanReserveAddresses(kProbeMegabytes << 20)) return false;
  QON_TRACE(Tracer(), 500) << "Cannot allocate memory block with size = " << kProbeMegabytes
                           << "(Mb)";
  windows::ProcessMemory memory;
  if (!windows::GetProcessMemoryInfo(memory)) return false;
  QON_TRACE(Tracer(), 700) << "Memory usage " << (memory.privateUsage >> 20) << "(Mb)";
  return memory.privateUsage > kPrivateUsageLimit;
}

void MemoryStatusWatchdog::Check() {
  m_check.Start(kCheckPeriod);
  if (IsMemoryExhausted()) m_confirmation.Start(kConfirmationDelay);
}

void MemoryStatusWatchdog::Confirm() {
  if (!IsMemoryExhausted()) return;
  m_check.Cancel();
  if (const auto observer = qon::TryGetInterface<qon::IStopObserver>(GetServiceLocator())) {
    observer->OnComponentsReleased();
  }
  windows::RaiseException(kMemoryExhausted);
  RestartService();
}

void MemoryStatusWatchdog::RestartService() const {
  qon::objptr_t<qon::IProductRestartControl> control;
  result_t result = qon::GetInterface(GetServiceLocator(), control);
  if (qon::QON_SUCCEEDED(result)) result = control->RestartProduct();
  QON_TRACE(Tracer(), 700) << "Restart service result: " << qon::Hex(result);
}

}  // namespace bl
