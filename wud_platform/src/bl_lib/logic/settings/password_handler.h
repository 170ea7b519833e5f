// Guards the product's settings, its exit and its removal by a password. The password, as a salted
// hash, and what it guards stand in the product's settings, which others store, too: they may
// switch the guard on, but neither off nor back to an older password.
#pragma once

#include <atomic>
#include <functional>
#include <map>
#include <mutex>
#include <optional>
#include <set>
#include <thread>

#include "platform/tessel/records/product_settings.h"
#include "qon/sync.h"
#include "wud_platform/bl/interfaces/password_areas_registration.h"
#include "wud_platform/bl/interfaces/password_handler.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {

class PasswordHandler final
    : public Logic<IPasswordAreasRegistration, IPasswordHandler,
                   EventsSubscriptionImpl<IPasswordSettingsEventsSubscription>> {
 public:
  explicit PasswordHandler(LogicEnvironment& environment);

  result_t RegisterArea(const std::string& area, const std::string& setting) override;

  result_t CheckPassword(const std::u16string& password) override;
  result_t IsPasswordProtectionEnabled(bool& enabled) override;
  result_t IsPasswordAreaEnabled(const std::string& area, bool& enabled) override;
  result_t CheckPasswordForArea(const std::u16string& password, const std::string& area) override;
  result_t UpdatePassword(const std::u16string& password) override;
  result_t UpdatePasswordSettings(const PasswordSettings& settings) override;
  result_t DisablePasswordProtection() override;
  result_t EnablePasswordProtection() override;
  result_t UpdatePasswordArea(const std::string& area, bool enabled) override;

 private:
  using ProductSettings = tessel::cProductSettings;

  // What the handler has stored last.
  struct Own {
    bool enabled = false;
    std::u16string password;
    std::set<std::u16string> former;  // the stored texts that it has replaced
  };

  void OnStop();
  void OnCustomizeSettings(const std::string& profile, qon::RecordRef settings, std::uint32_t value,
                           std::uint32_t direction, std::uint32_t* extra);
  void OnSettingsApplied(qon::RecordRef settings);
  void OnSettingsChanged(qon::RecordRef oldSettings, qon::RecordRef newSettings);

  result_t JudgeGuess(const std::u16string& stored, const std::u16string& password);

  result_t UpdateAreaFromSettings(const std::string& area, const std::string& setting,
                                  bool& enabled);
  result_t UpdateAreaToSettings(const std::string& area, const std::string& setting, bool enabled);

  using Update = std::function<void(PasswordSettings& held)>;
  ProductSettings ReadSettings() const;
  PasswordSettings GetCurrent();
  // Asks the profile, which has what others have just stored.
  PasswordSettings ReadCurrent();
  // Reads the product's settings, changes and stores them, and holds the same. Throws, and has
  // stored nothing, when a step fails.
  void ChangeSettings(const std::function<void(ProductSettings&)>& change, const Update& update);
  Own ReplaceOwn(const ProductSettings& settings, const std::u16string& former);
  void ReplaceFormer(PasswordSettings& settings) const;
  void KeepOwn(tessel::cBLBaseSettings& settings);
  void CheckOwnLater();
  void RestoreOwn();
  void RestoreHeldByProduct();
  // For what is known from settings that were read when `m_version` was `version`.
  void UpdateUnlessOutdated(std::uint64_t version, const Update& update);
  void Replace(PasswordSettings settings);
  std::uint64_t GetVersion();

  std::optional<std::string> FindSetting(const std::string& area);
  PasswordSettings ReadPasswordSettings(qon::RecordRef settings);
  void NotifyChange(PasswordSettings settings);

  const qon::objptr_t<ILogicPipeline> m_pipeline;
  // Held while settings are changed, so that no change is lost. The component's own lock, which
  // guards the members below, nests in it and is never held while others are called.
  std::recursive_mutex m_changes;
  int m_restored = 0;  // how often in a row an older password had to give way; guarded by m_changes
  std::map<std::string, std::string> m_areas;  // with the settings that switch their guards on
  PasswordSettings m_current;                  // the password is the stored hash
  std::uint64_t m_version = 0;                 // counts the settings that the product has brought
  Own m_own;
  std::atomic<std::thread::id> m_storing;  // the thread that stores a change of the handler's

  std::mutex m_guesses;  // held while a password is checked; guards the next two
  std::u16string m_guessed;
  int m_wrongGuesses = 0;  // in a row, of the password that is stored as `m_guessed`
  qon::Event m_stop;
};

}  // namespace bl
