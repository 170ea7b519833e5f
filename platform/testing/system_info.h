// What the host says of the machine.
#pragma once

#include <atomic>
#include <mutex>

#include "platform/qon/system_info.h"

namespace fake {

using qon::result_t;

// The sessions and the processor are those of the machine (platform/testing/machine.h).
class SystemInfo final : public qon::Object<qon::ISystemInfo> {
 public:
  SystemInfo();
  ~SystemInfo() override;

  std::atomic<std::uint32_t> state{1};
  std::atomic<std::uint32_t> osVersionId{19};
  std::atomic<std::uint32_t> edition{0};
  std::atomic<std::uint32_t> extendedEdition{0};
  std::atomic<bool> isOnBattery{false};
  std::atomic<bool> isOsExchanged{false};
  std::atomic<bool> isDeviceGuardOn{false};
  // The id that the hardware has now, and whether the stored one must give way to it.
  void SetMachineId(std::u16string id, bool replacesStored = false);

  result_t GetState(std::uint32_t& out) override { return out = state, qon::sOk; }
  result_t Is64BitSystem(std::uint32_t& unused, bool& is64Bit) override;
  result_t GetOsVersion(std::uint32_t& version, bool& is64Bit) override;
  result_t GetEdition(std::uint32_t& out, std::uint32_t& extended) override {
    return out = edition, extended = extendedEdition, qon::sOk;
  }
  result_t IsOnBattery(bool& out) override { return out = isOnBattery, qon::sOk; }
  result_t GetActiveSessions(std::vector<qon::SessionRecord>& sessions) override;
  result_t IsSessionActive(std::uint64_t sessionId, bool& active) override;
  result_t ComputeMachineId(const std::u16string& systemDrive, std::u16string& id,
                            bool& replace) override;
  result_t CheckStoredMachineId(const std::u16string& id, bool& replace) override;
  result_t IsOsVerChangedAndAdaptationRequired(bool& out) override {
    return out = isOsExchanged, qon::sOk;
  }
  result_t GetDeviceGuardState(bool& out) override { return out = isDeviceGuardOn, qon::sOk; }

 private:
  std::mutex m_lock;
  std::u16string m_machineId = u"{8F6A5F0E-3B1D-4C7E-9A52-6D0B7E41C9F3}";
  bool m_replacesStoredId = false;
};

}  // namespace fake
