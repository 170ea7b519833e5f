// Guards the product's settings, its exit and its removal by a password. The password, as a salted
// hash, and what it guards stand in the product's settings, which others store, too. One rule keeps
// them from taking the guard away: whatever others store gets the password that the handler holds,
// and may only add guards. While it holds none, theirs counts, unless the handler has removed the
// same one within the last hour: that is a window from before.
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
    return CheckPasswordOf(kHost, password);
  }
  result_t IsPasswordProtectionEnabled(bool& enabled) override;
  result_t IsPasswordAreaEnabled(const std::string& area, bool& enabled) override;
  result_t CheckPasswordForArea(const std::u16string& password, const std::string& area) override {
    return CheckPasswordForAreaOf(kHost, password, area);
  }
  result_t UpdatePassword(const std::u16string& password) override;
  result_t UpdatePasswordSettings(const PasswordSettings& settings) override;
  result_t DisablePasswordProtection() override;
  result_t EnablePasswordProtection() override;
  result_t UpdatePasswordArea(const std::string& area, bool enabled) override;

  result_t GetForCaller(std::uint32_t processId, qon::InterfaceId id, void** out) override;

  // Whoever guesses wrong has to wait, but nobody waits for what another user does.
  result_t CheckPasswordOf(const windows::Sid& user, const std::u16string& password);
  result_t CheckPasswordForAreaOf(const windows::Sid& user, const std::u16string& password,
                                  const std::string& area);

 private:
  using ProductSettings = tessel::cProductSettings;
  struct Guesses {
    std::mutex turn;  // held while a password is checked
    std::u16string stored;
    int wrong = 0;  // in a row, of the password that is stored so
  };

  static inline const windows::Sid kHost;

  void OnStop();
  void OnCustomizeSettings(const std::string& profile, qon::RecordRef settings, std::uint32_t value,
                           std::uint32_t direction, std::uint32_t* extra);
  void OnSettingsApplied(qon::RecordRef settings);
  void OnSettingsChanged(qon::RecordRef oldSettings, qon::RecordRef newSettings);

  result_t JudgeGuess(Guesses& guesses, const std::u16string& stored,
                      const std::u16string& password);

  ProductSettings ReadSettings() const;
  qon::anyptr_t GetHeld();
  qon::anyptr_t Hold(qon::anyptr_t settings);
  // Reads the product's settings, changes and stores them. Throws, and has changed nothing, when a
  // step fails.
  void ChangeSettings(const std::function<void(ProductSettings&)>& change);
  // Applies the rule to settings that somebody stores.
  void KeepGuards(qon::RecordRef settings, qon::RecordRef held);
  bool WasRemovedLately(const std::u16string& password) const;  // in the component's lock

  const qon::Field* FindSwitch(qon::RecordRef settings, const std::string& area);
  result_t GetArea(qon::RecordRef settings, const std::string& area, bool& enabled);
  result_t SetArea(qon::RecordRef settings, const std::string& area, bool enabled);
  PasswordSettings ReadPasswordSettings(qon::RecordRef settings);

  // Held while settings are changed, so that no change is lost. The component's own lock, which
  // guards the members below, nests in it and is never held while others are called.
  std::recursive_mutex m_changes;
  std::map<std::string, std::string> m_areas;  // with the settings that switch their guards on
  qon::anyptr_t m_held;                        // the settings whose guards are in force
  std::map<std::u16string, std::uint64_t> m_removed;  // stored passwords, and when they have gone
  std::map<windows::Sid, Guesses> m_guesses;          // by user
  qon::Event m_stop;
};

}  // namespace bl
