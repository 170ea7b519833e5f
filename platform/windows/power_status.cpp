/*
 * Takes the battery flag from the machine's state, but reads from Linux's power supply files
 * whether this machine runs on battery.
 */
#include "platform/windows/power_status.h"

#include <fstream>

#include "platform/testing/power_status.h"
#include "platform/windows/last_error.h"
#include "platform/windows/machine_state.h"

namespace windows {
namespace {

std::string ReadWord(const std::filesystem::path& file) {
  std::string word;
  std::ifstream(file) >> word;
  return word;
}

}  // namespace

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

// A mouse has a battery of its own, which says nothing of the machine.
bool RunsOnBattery(const std::filesystem::path& supplies) {
  // With an error code, a folder that cannot be opened counts as empty and gives false instead of
  // an exception.
  std::error_code unreadable;
  const std::filesystem::directory_iterator all(supplies, unreadable);
  return std::any_of(begin(all), end(all), [](const std::filesystem::path& supply) {
    // A missing file reads as an empty word, so a supply without a scope counts as the machine's.
    return ReadWord(supply / "status") == "Discharging" && ReadWord(supply / "scope") != "Device";
  });
}

}  // namespace windows
