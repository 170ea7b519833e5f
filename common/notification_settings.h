// Finds what the user has set for one kind of notification.
#pragma once

#include <cstdint>

#include "platform/tessel/records/product_settings.h"

namespace bl {

// Null when there is nothing for it. An event's own nodes stand below it or below groups, never
// below another event.
const tessel::cNotificationSettings* FindNotification(const tessel::cNotificationSettings& tree,
                                                      std::uint32_t eventId, std::uint32_t subId);

}  // namespace bl
