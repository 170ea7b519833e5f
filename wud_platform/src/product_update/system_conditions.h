// Whether the machine is in a state in which a new version may be downloaded and installed.
#pragma once

#include <atomic>

#include "platform/qon/service_locator.h"
#include "platform/qon/tracer.h"

namespace bl::product_update {

class SystemConditions {
 public:
  SystemConditions(qon::IServiceLocator* locator, qon::objptr_t<qon::ITracer> tracer)
      : m_locator(locator), m_tracer(std::move(tracer)) {}

  bool HasFreeSpace() const { return m_hasFreeSpace; }
  bool IsBatteryLow() const { return m_batteryLow; }
  bool IsWindowsRebootPending() const { return m_windowsRebootPending; }

  void Update(std::uint64_t setupSize);
  // For the package and for what is unpacked from it. The last answer holds when there is none.
  void CheckFreeSpace(std::uint64_t setupSize);
  void CheckBattery();
  void CheckWindowsRebootPending();

 private:
  qon::IServiceLocator* const m_locator;
  const qon::objptr_t<qon::ITracer> m_tracer;
  std::atomic<bool> m_hasFreeSpace{false};
  std::atomic<bool> m_batteryLow{false};
  std::atomic<bool> m_windowsRebootPending{false};
};

}  // namespace bl::product_update
