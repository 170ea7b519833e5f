// Keeps a copy of the password's settings where the installer finds them: it asks for the password
// before it removes the product.
#pragma once

#include <optional>

#include "platform/tessel/records/product_settings.h"
#include "wud_platform/bl/interfaces/persistent_storage.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {

class FlushMsiCriticalSettings final : public Logic<> {
 public:
  FlushMsiCriticalSettings(LogicEnvironment& environment,
                           const qon::objptr_t<IPersistentStorage>& storage);

 private:
  void OnStartup(bool);
  void OnSettingsApplied(qon::RecordRef settings);
  void OnSettingsChanged(qon::RecordRef oldSettings, qon::RecordRef newSettings);
  void Copy();

  const StoredValue<std::u16string> m_password;  // its salted hash
  const StoredValue<bool> m_isProtected;
  const StoredValue<bool> m_askOnUninstall;
  const StoredValue<bool> m_askOnExit;
  const StoredValue<bool> m_askOnSave;
  std::optional<tessel::cBLBaseSettings> m_settings;  // guarded by the lock of the values
};

}  // namespace bl
