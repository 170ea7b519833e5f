// Checks signed storages against the keys in the product's folder.
#pragma once

#include "wud_platform/bl/interfaces/signature_checker.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {

class NavtSignatureCheckerLogic final : public Logic<INavtSignatureChecker> {
 public:
  explicit NavtSignatureCheckerLogic(LogicEnvironment& environment)
      : Logic(environment, "NavtSignatureCheckerLogic") {}

  result_t CheckStorage(const std::u16string& name, qon::IStream* storage) override;
};

}  // namespace bl
