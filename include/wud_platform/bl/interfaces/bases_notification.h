// What the user can do about the notification on the databases.
#pragma once

#include "qon/object.h"

namespace bl::notification_center {

struct IBasesNotificationActions : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x99F6FE0F;
  virtual qon::result_t RunBasesUpdate() { return qon::eNotImplemented; }
  virtual qon::result_t StopBasesUpdate() { return qon::eNotImplemented; }
};

}  // namespace bl::notification_center
