// Knows what the product's drivers on this machine support, and remembers it for those who ask
// before it has been found out again.
#pragma once

#include "wud_platform/bl/interfaces/bases_info.h"
#include "wud_platform/bl/interfaces/driver_names_setter.h"
#include "wud_platform/bl/interfaces/persistent_storage.h"
#include "wud_platform/bl/interfaces/win10_support_info.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {

class ArkDriversChecker final
    : public Logic<IWin10SupportInfo, IDriverNamesSetter, IBasesInfoEvents> {
 public:
  ArkDriversChecker(LogicEnvironment& environment,
                    const qon::objptr_t<IPersistentStorage>& storage);

  result_t IsDeviceGuardSupported(bool& supported) override;
  result_t IsTivgarSupported(bool& supported) override;
  result_t SetDriverNames(const std::u16string& first, const std::u16string& second) override;
  result_t OnBasesInfoChanged(const product::BasesInfo&, product::BasesType,
                              BasesInfoEventReason) override;

 private:
  struct DriverNames {
    std::u16string varn = u"varn";
    std::u16string zt1 = u"zt1";
  };

  void CheckTivgarSupport();
  bool IsTivgarSupportedNow();
  void CheckDeviceGuardSupport();
  bool HasUpdatableDrivers();

  const StoredValue<bool> m_isTivgarSupported;
  const StoredValue<bool> m_isDeviceGuardSupported;
  DriverNames m_driverNames;  // guarded by the component's lock
};

}  // namespace bl
