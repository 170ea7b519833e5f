// Whether now is a time for news: not while the product has something serious to say.
#pragma once

#include "qon/object.h"

namespace bl {

struct INewsNotifications : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x428F5A59;
  // 0 for yes, "false" for no.
  virtual qon::result_t CheckNewsNotification() { return qon::eNotImplemented; }
};

}  // namespace bl
