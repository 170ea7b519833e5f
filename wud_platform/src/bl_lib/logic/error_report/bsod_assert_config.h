// Makes failed checks of the drivers end in a blue screen, on machines of testers who ask for it.
#pragma once

#include "wud_platform/bl/logic_base.h"

namespace bl {

class BsodAssertConfig final : public Logic<> {
 public:
  explicit BsodAssertConfig(LogicEnvironment& environment);

 private:
  void OnPostInstall(PostInstallReason) { Apply(); }
  void OnStartup(bool) { Apply(); }
  void Apply();

  bool m_isEnabled = false;
};

}  // namespace bl
