// Lists the agreements that the partners' configurations bring along.
#pragma once

#include "platform/product/secure_banking.h"
#include "wud_platform/bl/interfaces/agreements.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {

// Keeps no state of its own: the configurations are asked for again at every call, so nothing here
// has to be refreshed or locked.
class Agreements final : public Logic<IAgreementFiles> {
 public:
  explicit Agreements(LogicEnvironment& environment) : Logic(environment, "Agreements") {}

  result_t GetAgreementFiles(std::vector<AgreementInfo>& agreements) override;
  result_t GetSecondAgreementFiles(std::vector<AgreementInfo>& agreements) override;

 private:
  // Adds to what the vector holds already and does not clear it.
  result_t Append(std::vector<AgreementInfo>& agreements,
                  std::u16string product::ConfigurationInfo::*file);
};

}  // namespace bl
