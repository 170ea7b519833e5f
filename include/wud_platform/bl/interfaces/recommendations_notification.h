// Recommendations to the user. They come from several sources and are published as one set.
#pragma once

#include <string>
#include <vector>

#include "qon/object.h"
#include "wud_platform/bl/interfaces/bl_notifications.h"

namespace bl::notification_center {

struct IRecommendationSources : qon::IObject {
  static constexpr qon::InterfaceId iid = 0xD34EF9F2;
  // Nothing is published until every source has spoken once.
  virtual qon::result_t AddNotificationsSource(const std::string& source) {
    return qon::eNotImplemented;
  }
  // Replaces all that the source has recommended.
  virtual qon::result_t OnNotificationsChanged(
      const std::string& source, const std::vector<RecommendationsNotification>& records) {
    return qon::eNotImplemented;
  }
};

struct IRecommendationActions : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x2CF8C963;
  virtual qon::result_t EnableAutoUpdate() { return qon::eNotImplemented; }
  virtual qon::result_t EnableNyq() { return qon::eNotImplemented; }
  virtual qon::result_t InstallBrowserPlugin(std::uint32_t pluginId) {
    return qon::eNotImplemented;
  }
};

}  // namespace bl::notification_center
