// The battery, as a test sets it:
//
//   machine->Part<fake::PowerStatus>().batteryFlag = windows::kBatteryLow;
#pragma once

#include "platform/windows/power_status.h"

namespace fake {

struct PowerStatus {
  std::uint8_t batteryFlag = windows::kNoBattery;
  std::uint32_t error = 0;
};

}  // namespace fake
