#include "wud_platform/bl/interfaces/bl_notifications.h"

#include "qon/exception.h"

namespace bl::notification_center {

std::string GetPublishedName(std::string_view list, std::uint32_t id) {
  const std::string_view name = qon::GetEnumName(list, id);
  if (!name.empty()) return std::string(name);
  throw qon::InvalidArgumentException("bl_notifications", 0, qon::eInvalidArgument,
                                      u"Current id is not available");
}

}  // namespace bl::notification_center
