// Keeps packets ready that tell how the product was uninstalled, for each bank that it protects.
// The setup program sends the one that fits: by then nobody can make them any more.
#pragma once

#include "uninstall_statistics_preparer.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {

class PrepareFerrinUninstallStatistics final : public Logic<product::IProviderRecordEvents> {
 public:
  PrepareFerrinUninstallStatistics(LogicEnvironment& environment,
                                   const qon::objptr_t<IMachineIdService>& machineIds,
                                   const qon::objptr_t<IEula>& eula,
                                   const qon::objptr_t<ICustomBuildInfo>& customBuild);

  result_t OnRecordChanged(const product::ConfigurationInfo::Id& id, std::uint32_t unused,
                           const product::ProviderRecord& record) override;
  result_t OnAllRecords() override;

 private:
  using Bank = product::ConfigurationInfo;

  void PrepareForAll();
  result_t PrepareForConfiguration(const Bank::Id& id, const product::ProviderRecord& record);
  void PrepareFraudPrevention(const Bank& bank,
                              const UninstallStatisticsPreparer::Subject& subject) const;
  UninstallStatisticsPreparer::Save SaveBeside(const Bank& bank, const char16_t* suffix) const;

  void SavePacket(const std::u16string& path, const std::string& packet, const char* name) const;

  UninstallStatisticsPreparer m_preparer;
};

}  // namespace bl
