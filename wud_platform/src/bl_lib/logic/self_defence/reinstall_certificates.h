// Has the product's certificates installed again after the machine was upgraded to Windows 10,
// which does not keep them.
#pragma once

#include "wud_platform/bl/logic_base.h"

namespace bl {

class ReinstallCertificates final : public Logic<> {
 public:
  explicit ReinstallCertificates(LogicEnvironment& environment);

 private:
  void ReinstallAfterOsUpgrade();
  bool IsWindows10() const;
};

}  // namespace bl
