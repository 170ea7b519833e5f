#include "stop_watchdog.h"

#include <condition_variable>
#include <cstdlib>
#include <mutex>

#include "common/product_version_info.h"
#include "platform/qon/service_hooks.h"
#include "platform/windows/machine.h"
#include "platform/windows/registry.h"
#include "qon/exception.h"
#include "qon/trace.h"
#include "startup_helpers.h"
#include "wud_platform/bl/module_tracer.h"
#include "wud_platform/bl/text_scanner.h"

namespace bl {
namespace {

constexpr std::uint32_t kReportHungStop = 1;

// A value of the product's settings in the registry; 0 when it is not there.
std::uint32_t ReadProductSetting(const std::u16string& name) {
  windows::RegistryKey key;
  windows::RegistryValue value;
  if (key.Open(windows::HKEY_LOCAL_MACHINE, LoadProductVersionInfo().GetEnvironmentKeyPath(),
               windows::KEY_READ) != 0 ||
      key.GetValue(name, value) != 0) {
    return 0;
  }
  return ParseUnsigned(value.AsText());
}

bool IsWanted(qon::IServiceLocator* locator) {
  bool enabled = false;
  const auto switches = qon::GetInterface<qon::IDiagnosticsSwitches>(locator);
  return qon::QON_SUCCEEDED(switches->IsEnabled(kReportHungStop, enabled)) && enabled;
}

}  // namespace

StopWatchdog::StopWatchdog(std::chrono::milliseconds timeout, qon::IServiceLocator* locator)
    : m_locator(locator) {
  try {
    if (!IsWanted(locator)) return;
    m_thread = std::jthread([this, timeout](const std::stop_token& end) { Watch(end, timeout); });
  } catch (...) {
    // The product stops without a watchdog, too.
    qon::ManageException(ModuleTracer().Get(), "Stop watchdog failed: ");
  }
}

void StopWatchdog::Watch(const std::stop_token& end, std::chrono::milliseconds timeout) {
  try {
    std::mutex mutex;
    std::unique_lock lock(mutex);
    std::condition_variable_any().wait_for(lock, end, timeout, [] { return false; });
    if (!end.stop_requested() && !windows::IsDebuggerPresent()) ReportHungStop();
  } catch (...) {
    qon::ManageException(ModuleTracer().Get(), "Stop watchdog failed: ");
  }
}

void StopWatchdog::ReportHungStop() {
  // The last component that the trace names as released is the one that hangs.
  QON_TRACE(ModuleTracer(), 300) << "bl\tThe product does not stop";
  if (ReadProductSetting(u"EnableBsodAsserts") == 0) return;
  EnableBsodAssert(m_locator.Get());
  std::abort();
}

}  // namespace bl
