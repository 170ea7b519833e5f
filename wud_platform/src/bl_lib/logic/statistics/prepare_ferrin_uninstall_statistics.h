// Keeps packets ready that tell how the product was uninstalled, for each bank that it protects.
// The setup program sends the one that fits: by then nobody can make them any more. Those for the
// reputation network are there only while the user takes part in it.
#pragma once

#include <mutex>

#include "uninstall_statistics_preparer.h"
#include "wud_platform/bl/interfaces/nyq_info.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {

class PrepareFerrinUninstallStatistics final
    : public Logic<product::IProviderRecordEvents, INyqParticipationEvents> {
 public:
  PrepareFerrinUninstallStatistics(LogicEnvironment& environment,
                                   const qon::objptr_t<IMachineIdService>& machineIds,
                                   const qon::objptr_t<IEula>& eula,
                                   const qon::objptr_t<ICustomBuildInfo>& customBuild);

  result_t OnRecordChanged(const product::ConfigurationInfo::Id& id, std::uint32_t unused,
                           const product::ProviderRecord& record) override;
  result_t OnAllRecords() override;
  result_t OnParticipationChanged(bool isParticipant) override;

 private:
  using Bank = product::ConfigurationInfo;

  void OnStartup(bool);
  std::vector<Bank> GetBanks() const;
  void PrepareForAll();
  result_t PrepareForConfiguration(const Bank::Id& id, const product::ProviderRecord& record);
  void PrepareFraudPrevention(const Bank& bank,
                              const UninstallStatisticsPreparer::Subject& subject) const;
  void PrepareForNetwork(const Bank& bank,
                         const UninstallStatisticsPreparer::Subject& subject) const;
  // What the network answers: whether the user takes part, as far as anybody knows.
  result_t CheckMembership() const;
  // Unless the user takes part.
  result_t RemoveNetworkPackets() const;

  void SavePacket(const std::u16string& path, const std::string& packet, const char* name) const;

  UninstallStatisticsPreparer m_preparer;
  // Held while packets for the network are written or deleted, so that the user's last word holds.
  mutable std::mutex m_networkPacketsLock;
  RetriedStep m_removal = MakeRetriedStep([this] { return RemoveNetworkPackets(); });
};

}  // namespace bl
