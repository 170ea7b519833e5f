// Tells every user whether there are news in the product that he has not read.
#pragma once

#include <map>
#include <set>

#include "wud_platform/bl/interfaces/bl_notifications.h"
#include "wud_platform/bl/interfaces/content_service.h"
#include "wud_platform/bl/interfaces/ipm_user_preferences.h"
#include "wud_platform/bl/interfaces/notification_center.h"
#include "wud_platform/bl/pipelined_logic.h"

namespace bl::notification_center {

class IpmNewsNotificationLogic final : public PipelinedLogic<ipm::IIpmPreferencesEvents> {
 public:
  IpmNewsNotificationLogic(LogicEnvironment& environment,
                           const qon::objptr_t<IBlNotificationsPublisher>& publisher,
                           const qon::objptr_t<ipm::IContentService>& content,
                           const qon::objptr_t<ipm::IIpmUserPreferencesStorage>& preferences);

  result_t OnIpmPreferencesChanged() override;

 private:
  using News = std::vector<qon::anyptr_t>;

  void OnGuiReady(std::uint32_t processId);
  void OnStartupDelayed();
  result_t OnContentChanged();
  void SubscribeContent();
  void SubscribePreferences();

  void RequestUpdate();
  result_t BuildAndPublish();
  News GetNews();
  IpmNewsNotification MakeNotification(const std::string& userSid, const News& news);
  std::uint32_t CountUnread(const std::string& userSid, const News& news);

  const qon::objptr_t<IBlNotificationsPublisher> m_publisher;
  const qon::objptr_t<ipm::IContentService> m_content;
  const qon::objptr_t<ipm::IIpmUserPreferencesStorage> m_preferences;

  // What each user has been told last; for the component's tasks.
  std::map<std::string, IpmNewsNotification> m_told;

  // The SIDs of all who have had a user interface; guarded by the component's lock.
  std::set<std::string> m_users;
  std::atomic<bool> m_isStarted{false};

  // Until nobody refuses an answer any more: the task that finds this cancels it. Ends first.
  RetriedStep m_retry = MakeRetriedStep([this] {
    RequestUpdate();
    return qon::eNotReady;
  });
};

}  // namespace bl::notification_center
