/*
 * Asks the configuration provider for the known configurations and appends one entry, with locale,
 * path and id, for every configuration whose chosen agreement path is filled in.
 */
#include "agreements.h"

#include "qon/number_text.h"
#include "wud_platform/bl/logic_constructor.h"

namespace bl {

using product::ConfigurationInfo;

const LogicConstructor kConstructor = Constructs<Agreements>(0x4DCC803F, Inside<IAgreementFiles>());

result_t Agreements::GetAgreementFiles(std::vector<AgreementInfo>& agreements) {
  // The member pointer picks the path, so both lists share one loop and one way to fail.
  return Append(agreements, &ConfigurationInfo::agreementFile);
}
result_t Agreements::GetSecondAgreementFiles(std::vector<AgreementInfo>& agreements) {
  return Append(agreements, &ConfigurationInfo::secondAgreementFile);
}

result_t Agreements::Append(std::vector<AgreementInfo>& agreements,
                            std::u16string ConfigurationInfo::*file) {
  return Guard([&]() -> result_t {
    std::vector<ConfigurationInfo> configurations;
    // A failed check leaves the lambda, and Guard makes a result of it. The vector is then as the
    // caller gave it.
    qon::CheckResult(qon::GetInterface<product::IConfigurationInfoProvider>(GetServiceLocator())
                         ->GetInfoForAll(configurations),
                     "logic\\agreement_files_locator", 40);
    for (const ConfigurationInfo& configuration : configurations) {
      // A configuration without this agreement is no error.
      if ((configuration.*file).empty()) continue;
      agreements.push_back({.locale = configuration.localizationId,
                            .path = configuration.*file,
                            .configurationId = qon::GuidToString(configuration.id)});
    }
    return agreements.empty() ? qon::eNotFound : qon::sOk;
  });
}

}  // namespace bl
