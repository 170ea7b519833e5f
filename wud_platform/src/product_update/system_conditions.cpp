#include "wud_platform/src/product_update/system_conditions.h"

#include "platform/windows/file.h"
#include "platform/windows/last_error.h"
#include "platform/windows/power_status.h"
#include "qon/exception.h"
#include "qon/trace.h"
#include "wud_platform/src/product_update/product_update_detail.h"

namespace bl::product_update {

void SystemConditions::Update(std::uint64_t setupSize) {
  CheckBattery();
  CheckFreeSpace(setupSize);
  CheckWindowsRebootPending();
}

void SystemConditions::CheckFreeSpace(std::uint64_t setupSize) {
  const std::uint64_t needed = setupSize + kMaximumSetupSize;
  std::u16string productRoot;
  std::uint64_t free = 0;
  qon::result_t result = qon::Guard(
      m_tracer.Get(), [&] { return ExpandVariable(m_locator, u"%ProductRoot%", productRoot); });
  if (qon::QON_SUCCEEDED(result) && !windows::GetDiskFreeSpace(productRoot, free)) {
    result = qon::Win32ErrorToResult(windows::GetLastError());
  }
  if (!qon::QON_SUCCEEDED(result)) {
    QON_TRACE(m_tracer, 300) << "Check free space failed, res: " << std::hex << result;
    return;
  }
  m_hasFreeSpace = free >= needed;
  QON_TRACE(m_tracer, 700) << "Has free " << needed << " bytes: " << m_hasFreeSpace.load();
}

void SystemConditions::CheckBattery() {
  std::uint8_t batteryFlag = 0;
  if (!windows::GetBatteryFlag(batteryFlag)) {
    QON_TRACE(m_tracer, 700) << "Failed to get battery flags: " << windows::GetLastError();
    m_batteryLow = false;
    return;
  }
  m_batteryLow = IsBatteryLowOrCritical(batteryFlag);
  QON_TRACE(m_tracer, 700) << "Battery flags: " << std::uint32_t{batteryFlag}
                           << ", is low: " << m_batteryLow.load();
}

void SystemConditions::CheckWindowsRebootPending() {
  m_windowsRebootPending = IsWindowsUpdateRebootRequired();
  QON_TRACE(m_tracer, 700) << "Windows reboot pending: " << m_windowsRebootPending.load();
}

}  // namespace bl::product_update
