// Has the product's certificates installed again after the machine was upgraded to Windows 10,
// which does not keep them.
#pragma once

#include "wud_platform/bl/interfaces/persistent_storage.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {

class ReinstallCertificates final : public Logic<> {
 public:
  ReinstallCertificates(LogicEnvironment& environment,
                        const qon::objptr_t<IPersistentStorage>& storage);

 private:
  void ReinstallAfterOsUpgrade();
  void ReinstallIfDue(bool = false);
  result_t Reinstall();
  bool IsWindows10() const;

  const StoredValue<bool> m_isDue;  // the upgrade ends with a restart of the machine
};

}  // namespace bl
