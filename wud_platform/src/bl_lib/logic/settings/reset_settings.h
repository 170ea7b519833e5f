// Puts the product's settings, and those of one user, back to what they were at first. Each part is
// reset whatever becomes of the others; the first failure is the answer.
#pragma once

#include "wud_platform/bl/interfaces/ipm_user_preferences.h"
#include "wud_platform/bl/interfaces/reset_settings.h"
#include "wud_platform/bl/interfaces/virtual_and_secured_keyboard.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {

class ResetSettings final : public Logic<IResetSettings> {
 public:
  ResetSettings(LogicEnvironment& environment, qon::objptr_t<IVirtualAndSecuredKeyboard> keyboard,
                qon::objptr_t<ipm::IIpmUserPreferencesStorage> preferences);

  result_t Reset(const std::u16string& userId) override;

 private:
  void ResetProductSettings() const;
  void ResetSecureBanking(const std::u16string& userId) const;
  void SetDefaultSettings(qon::ClassId component) const;
  void ActivatePlugins() const;
  void ResetPreferences(const std::u16string& userId) const;

  const qon::objptr_t<IVirtualAndSecuredKeyboard> m_keyboard;
  const qon::objptr_t<ipm::IIpmUserPreferencesStorage> m_ipmUserPreferences;
};

}  // namespace bl
