// Notices, at the first start after a restart of the machine, that Windows was exchanged for
// another version, and tells the user once the installer has adapted the product to it.
#pragma once

#include "wud_platform/bl/interfaces/balloon_queue.h"
#include "wud_platform/bl/interfaces/os_upgrade.h"
#include "wud_platform/bl/interfaces/persistent_storage.h"
#include "wud_platform/bl/interfaces/reboot_counters.h"
#include "wud_platform/bl/logic_base.h"

namespace qon {
struct ISystemInfo;
}

namespace bl {

// Comes with the balloon; it has nothing to say.
struct AdaptationDoneStruct {
  static constexpr qon::SerialId serid = 0x01297CF5;
  QON_FIELDS(AdaptationDoneStruct)
};

class OsUpgrade final : public Logic<IOsUpgrade> {
 public:
  OsUpgrade(LogicEnvironment& environment, const qon::objptr_t<IPersistentStorage>& storage,
            qon::objptr_t<IBalloonQueue> balloons, qon::objptr_t<IRebootCounters> rebootCounters);

  result_t IsAdaptationRequired() override;
  result_t GetAdaptationCommand(std::u16string& program, std::u16string& arguments,
                                bool& flag) override;

 private:
  void CheckOsVersion();
  void OnOsVersionChanged(qon::ISystemInfo& systemInfo);
  void OnOsVersionKept();
  void ShowAdaptationDoneBalloon(bool);
  void ResetRebootCounters();

  const StoredValue<bool> m_silentAdaptationDone;  // set by the installer
  const StoredValue<bool> m_isAdaptationRequired;
  const qon::objptr_t<IBalloonQueue> m_balloons;
  const qon::objptr_t<IRebootCounters> m_rebootCounters;
};

}  // namespace bl
