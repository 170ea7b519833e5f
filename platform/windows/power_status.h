// How the machine is powered.
#pragma once

#include <cstdint>
#include <filesystem>

namespace windows {

enum BatteryFlag : std::uint8_t {
  kBatteryHigh = 1,
  kBatteryLow = 2,
  kBatteryCritical = 4,
  kBatteryCharging = 8,
  kNoBattery = 128,
  kBatteryUnknown = 255,
};

// False, with the last error set, when Windows does not say.
bool GetBatteryFlag(std::uint8_t& flag);

// Whether this very machine runs on battery, for the program that plays the host.
bool RunsOnBattery(const std::filesystem::path& supplies = "/sys/class/power_supply");

}  // namespace windows
