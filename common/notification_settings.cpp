#include "common/notification_settings.h"

namespace bl {

const tessel::cNotificationSettings* FindNotification(const tessel::cNotificationSettings& tree,
                                                      std::uint32_t eventId, std::uint32_t subId) {
  if (tree.eventId != 0 && tree.eventId != eventId) return nullptr;
  if (tree.eventId != 0 && tree.subId == subId) return &tree;
  for (const tessel::cNotificationSettings& child : tree.children) {
    if (const auto* found = FindNotification(child, eventId, subId)) return found;
  }
  return nullptr;
}

}  // namespace bl
