// What each user has read of the news, and whether he wants any. The marks of news that the content
// does not hold any more are dropped when the user reads the next one and the content is up to
// date.
#pragma once

#include <mutex>
#include <optional>

#include "qon/record.h"
#include "wud_platform/bl/interfaces/configurable_service.h"
#include "wud_platform/bl/interfaces/content_service.h"
#include "wud_platform/bl/interfaces/ipm_user_preferences.h"
#include "wud_platform/bl/interfaces/persistent_storage.h"
#include "wud_platform/bl/logic_base.h"

namespace bl::ipm {

struct IpmUserPreference {
  static constexpr qon::SerialId serid = 0xE85F5ADB;
  std::string userSid;
  bool isOn = false;
  QON_FIELDS(IpmUserPreference, userSid, isOn)
};

// Kept by the host.
struct IpmUserPreferencesSettings {
  static constexpr qon::SerialId serid = 0x94C936DF;
  std::vector<IpmUserPreference> users;
  bool defaultValue = true;
  QON_FIELDS(IpmUserPreferencesSettings, users, defaultValue)
};

class IpmUserPreferencesPersistentStorageLogic final
    : public Logic<IIpmUserPreferencesStorage, IServiceConstruct, IServiceSettings,
                   IIpmPreferencesByUser,
                   EventsSubscriptionImpl<IIpmPreferencesEventsSubscription>> {
 public:
  IpmUserPreferencesPersistentStorageLogic(LogicEnvironment& environment,
                                           qon::objptr_t<IContentService> content,
                                           const qon::objptr_t<IPersistentStorage>& storage);

  result_t GetUserPreferences(const std::string& userSid,
                              IIpmUserPreferences** preferences) override;

  result_t GetUserSettings(const std::string& userSid, bool& isOn) override;
  result_t SetUserSettings(const std::string& userSid, bool isOn) override;
  result_t ResetUserSettings(const std::string& userSid) override;
  result_t IsRead(const std::string& userSid, const std::string& contentId, bool& isRead) override;
  result_t MarkAsRead(const std::string& userSid, const std::string& contentId) override;

  result_t Construct(const qon::anyptr_t& settings) override;
  result_t SetSettings(const qon::anyptr_t& settings) override;
  result_t GetSettings(qon::anyptr_t& settings) override;

 private:
  using Settings = IpmUserPreferencesSettings;
  struct ReadNews {
    std::string userSid;
    std::vector<std::string> contentIds;
  };

  Settings LoadSettings();
  void TakeSettings(const char* what, const qon::anyptr_t& settings);
  void StoreSettings(const Settings& settings, std::uint32_t line);

  // These under the lock.
  ReadNews* FindReadNews(const std::string& userSid);
  bool HasRead(const std::string& userSid, const std::string& contentId);
  void SaveReadNews();
  std::vector<std::string> GetPresentNews();
  void DropOldMarks(std::vector<std::string>& contentIds, const std::vector<std::string>& present);

  const qon::objptr_t<IContentService> m_content;
  const StoredValue<std::string> m_storedReadNews;

  // Held while changed settings go to the host, so that the last ones win there, too. The host may
  // call back. Taken before the component's lock, which guards the rest.
  std::recursive_mutex m_storing;
  std::optional<Settings> m_settings;
  std::optional<std::vector<ReadNews>> m_readNews;
};

}  // namespace bl::ipm
