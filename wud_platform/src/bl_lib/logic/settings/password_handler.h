// Guards the product's settings, its exit and its removal by a password. The password, as a salted
// hash, and what it guards stand in the product's settings, which others store, too. One rule keeps
// them from taking the guard away: whatever others store gets the password that the handler holds,
// and may only add guards. While it holds none, theirs counts, unless the handler has removed the
// same one within the last hour: that is a settings window that was open before.
#pragma once

#include <functional>
#include <map>
#include <mutex>

#include "platform/tessel/records/product_settings.h"
#include "platform/windows/security.h"
#include "qon/sync.h"
#include "wud_platform/bl/interfaces/caller_service.h"
#include "wud_platform/bl/interfaces/password_areas_registration.h"
#include "wud_platform/bl/interfaces/password_handler.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {

class PasswordHandler final
    : public Logic<IPasswordAreasRegistration, IPasswordHandler,
                   EventsSubscriptionImpl<IPasswordSettingsEventsSubscription>, ICallerService> {
 public:
  explicit PasswordHandler(LogicEnvironment& environment);

  result_t RegisterArea(const std::string& area, const std::string& setting) override;

  result_t CheckPassword(const std::u16string& password) override {
    return CheckPasswordOf({}, password);
  }
  result_t IsPasswordProtectionEnabled(bool& enabled) override;
  result_t IsPasswordAreaEnabled(const std::string& area, bool& enabled) override;
  result_t CheckPasswordForArea(const std::u16string& password, const std::string& area) override {
    return CheckPasswordForAreaOf({}, password, area);
  }
  result_t UpdatePassword(const std::u16string& password) override;
  result_t UpdatePasswordSettings(const PasswordSettings& settings) override;
  result_t DisablePasswordProtection() override;
  result_t EnablePasswordProtection() override;
  result_t UpdatePasswordArea(const std::string& area, bool enabled) override;

  result_t GetForCaller(std::uint32_t processId, qon::InterfaceId id, void** out) override;

  // Whoever has guessed wrong five times has to wait, but nobody waits for what another user does.
  // The host has no identifier.
  result_t CheckPasswordOf(const windows::Sid& user, const std::u16string& password);
  result_t CheckPasswordForAreaOf(const windows::Sid& user, const std::u16string& password,
                                  const std::string& area);

 private:
  using ProductSettings = tessel::cProductSettings;
  struct Guesses {
    std::mutex turn;  // held while a password is checked
    int wrong = 0;    // in a row
  };

  void OnStop() { m_stop.Set(); }
  void OnCustomizeSettings(const std::string& profile, qon::RecordRef settings, std::uint32_t value,
                           std::uint32_t direction, std::uint32_t* extra);
  void OnSettingsApplied(qon::RecordRef settings);
  void OnSettingsChanged(qon::RecordRef oldSettings, qon::RecordRef newSettings);

  qon::anyptr_t GetHeld();
  void Hold(qon::anyptr_t settings);
  // Applies the rule to settings that are stored, and holds them.
  void KeepGuards(qon::RecordRef settings);
  ProductSettings ReadSettings() const;
  // Reads the product's settings, changes and stores them. A failure has changed nothing.
  result_t ChangeSettings(const std::function<void(ProductSettings&)>& change);

  // Where settings say whether an area is guarded. Throws when they don't.
  std::uint32_t& SwitchOf(const std::string& area, qon::RecordRef settings, std::uint32_t line,
                          const char* purpose);
  PasswordSettings ReadPasswordSettings(qon::RecordRef settings);

  // Held while settings are changed, so that no change is lost. The component's own lock, which
  // guards the members below, nests in it and is never held while others are called.
  std::recursive_mutex m_changes;
  std::map<std::string, std::string> m_areas;  // with the settings that switch their guards on
  qon::anyptr_t m_held;                        // the settings whose guards are in force
  std::map<std::u16string, std::uint64_t> m_lastHeld;  // until when passwords were held
  std::map<windows::Sid, Guesses> m_guesses;           // by user
  qon::Event m_stop;
};

}  // namespace bl
