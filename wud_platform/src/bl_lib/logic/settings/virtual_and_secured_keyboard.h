// Gives the keyboards that guard what is typed their first settings: once, unless an upgrade has
// brought the user's, after a migration of the product again, and when somebody resets them.
#pragma once

#include <atomic>

#include "wud_platform/bl/interfaces/persistent_storage.h"
#include "wud_platform/bl/interfaces/virtual_and_secured_keyboard.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {

class VirtualAndSecuredKeyboard final : public Logic<IVirtualAndSecuredKeyboard> {
 public:
  VirtualAndSecuredKeyboard(LogicEnvironment& environment,
                            const qon::objptr_t<IPersistentStorage>& storage);

  result_t SetDefaults(bool virtualKeyboard, bool securedKeyboard) override;
  result_t ResetKeyboardSettings() override;

 private:
  void OnStartup(bool);
  void OnPostMigrate();
  void OnKeyboardsChanged(const std::string& service, const qon::anyptr_t& settings);
  result_t ApplyDefaultsAnew();
  result_t ApplyDefaults();
  result_t WriteSettings(bool virtualKeyboard, bool securedKeyboard) const;

  const qon::objptr_t<IPersistentStorage> m_storage;
  std::atomic<bool> m_virtualKeyboard{true};
  std::atomic<bool> m_securedKeyboard{true};
  const StoredValue<bool> m_areDefaultsWritten;
  std::atomic<bool> m_areMissing{false};
  RetriedStep m_applyDefaults;  // its component may come later than the product
};

}  // namespace bl
