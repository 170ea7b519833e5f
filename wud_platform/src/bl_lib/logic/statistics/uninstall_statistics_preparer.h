// Fills the record of an uninstallation with what is known now, and has it packed for each way in
// which the uninstallation may end.
#pragma once

#include <atomic>
#include <functional>
#include <string>

#include "uninstall_packets.h"
#include "wud_platform/bl/interfaces/custom_build_info.h"
#include "wud_platform/bl/interfaces/machine_id.h"

namespace bl {

class UninstallStatisticsPreparer {
 public:
  // The locator and the tracer live as long as their owner, which is the owner of this.
  UninstallStatisticsPreparer(qon::IServiceLocator* locator, qon::ITracer* tracer,
                              qon::objptr_t<IMachineIdService> machineIds,
                              qon::objptr_t<IEula> eula,
                              qon::objptr_t<ICustomBuildInfo> customBuild);

  void SetEnabled(bool enabled) { m_isEnabled = enabled; }
  // Not before it is enabled, and never without the user's agreement.
  bool ShouldPrepare() const;

  // What differs from bank to bank.
  struct Subject {
    std::string localizationId;  // "en-US-bank"
    std::string bringAFriendId;
    product::ProviderRecord providerRecord;
  };
  using Save = std::function<void(const std::string& packet, const char* name)>;
  // The names by which they are saved.
  static constexpr const char* kPacketNames[] = {"SuccessUninstallStat", "FailUninstallStat",
                                                 "CancelUninstallStat"};
  // Throws what the generator or `save` throws; the packets behind are not made then.
  void PreparePackets(const Subject& subject, IUninstallPacketGenerator& generator,
                      const Save& save) const;

 private:
  UninstallEvent FillRecord(const Subject& subject) const;
  std::string GetMachineId() const;
  std::uint32_t GetApplicationId() const;
  void FillOsVersion(UninstallEvent& event) const;
  // A number at the beginning of the variable's value; throws without one.
  std::uint32_t ExpandNumber(const std::u16string& variable) const;

  qon::IServiceLocator* const m_locator;
  qon::ITracer* const m_tracer;
  const qon::objptr_t<IMachineIdService> m_machineIds;
  const qon::objptr_t<IEula> m_eula;
  const qon::objptr_t<ICustomBuildInfo> m_customBuild;
  std::atomic<bool> m_isEnabled{false};
};

}  // namespace bl
