// Merges the recommendations of all their sources into one set for the notification centre.
#pragma once

#include <map>
#include <optional>

#include "wud_platform/bl/interfaces/notification_center.h"
#include "wud_platform/bl/interfaces/nyq_info.h"
#include "wud_platform/bl/interfaces/plugins_support.h"
#include "wud_platform/bl/interfaces/recommendations_notification.h"
#include "wud_platform/bl/logic_base.h"

namespace bl::notification_center {

class RecommendationsNotificationLogic final
    : public Logic<IRecommendationSources, IRecommendationActions> {
 public:
  RecommendationsNotificationLogic(LogicEnvironment& environment,
                                   const qon::objptr_t<IPluginsSupport>& plugins,
                                   const qon::objptr_t<INyqParticipation>& nyq,
                                   const qon::objptr_t<IBlNotificationsPublisher>& publisher);

  result_t AddNotificationsSource(const std::string& source) override;
  result_t OnNotificationsChanged(const std::string& source,
                                  const std::vector<RecommendationsNotification>& records) override;

  result_t EnableAutoUpdate() override;
  result_t EnableNyq() override;
  result_t InstallBrowserPlugin(std::uint32_t pluginId) override;

 private:
  void Publish();

  const qon::objptr_t<IPluginsSupport> m_plugins;
  const qon::objptr_t<INyqParticipation> m_nyq;
  const qon::objptr_t<IBlNotificationsPublisher> m_publisher;

  // By the source's name; empty until it has spoken. Guarded by the component's lock.
  std::map<std::string, std::optional<std::vector<RecommendationsNotification>>> m_sources;
};

}  // namespace bl::notification_center
