// What the host knows of the machine: its edition, its power, its users' sessions.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "qon/object.h"

namespace qon {

struct SessionRecord {
  std::uint64_t sessionId = 0;
  std::uint64_t logonTime = 0;  // 100-nanosecond units since 1601
};

struct ISystemInfo : IObject {
  static constexpr InterfaceId iid = 0xC32CAB85;
  static constexpr std::uint32_t kManagedState = 3;

  virtual result_t GetState(std::uint32_t& state) { return eNotImplemented; }
  virtual result_t Is64BitSystem(std::uint32_t& unused, bool& is64Bit) { return eNotImplemented; }
  // 1 to 18 for older releases, 19 for Windows 10.
  virtual result_t GetOsVersion(std::uint32_t& version, bool& is64Bit) { return eNotImplemented; }
  virtual result_t GetEdition(std::uint32_t& edition, std::uint32_t& extended) {
    return eNotImplemented;
  }
  virtual result_t IsOnBattery(bool& onBattery) { return eNotImplemented; }
  virtual result_t GetActiveSessions(std::vector<SessionRecord>& sessions) {
    return eNotImplemented;
  }
  virtual result_t IsSessionActive(std::uint64_t sessionId, bool& active) {
    return eNotImplemented;
  }
  virtual result_t ComputeMachineId(const std::u16string& systemDrive, std::u16string& id,
                                    bool& replace) {
    return eNotImplemented;
  }
  virtual result_t CheckStoredMachineId(const std::u16string& id, bool& replace) {
    return eNotImplemented;
  }
  // Whether the operating system was exchanged for another, to which the product must be adapted.
  virtual result_t IsOsVerChangedAndAdaptationRequired(bool& changed) { return eNotImplemented; }
  virtual result_t GetDeviceGuardState(bool& on) { return eNotImplemented; }
};

}  // namespace qon
