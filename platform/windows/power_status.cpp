#include "platform/windows/power_status.h"

#include "platform/testing/power_status.h"
#include "platform/windows/last_error.h"
#include "platform/windows/machine_state.h"

namespace windows {

bool GetBatteryFlag(std::uint8_t& flag) {
  LockedMachine machine;
  const auto& power = machine->Part<fake::PowerStatus>();
  if (power.error != 0) {
    SetLastError(power.error);
    return false;
  }
  flag = power.batteryFlag;
  return true;
}

}  // namespace windows
