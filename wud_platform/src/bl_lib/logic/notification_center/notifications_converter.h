// Turns the notifications of the sources into those that the user interfaces read. Some of them,
// and some of their actions, are not shown in this product.
#pragma once

#include "platform/qon/service_locator.h"
#include "wud_platform/bl/interfaces/bl_notifications.h"
#include "wud_platform/bl/interfaces/notification_center.h"

namespace bl::notification_center {

// The records must all be of the type. Throws when one of them cannot be shown: a part of a set
// would be taken for the whole.
template <class Record>
std::vector<qon::anyptr_t> ConvertNotifications(qon::IServiceLocator* locator,
                                                const std::vector<std::any>& records);

}  // namespace bl::notification_center
