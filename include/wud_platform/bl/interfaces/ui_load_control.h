// Whether the machine is still busy after a logon, while user interfaces are held back.
#pragma once

#include "wud_platform/bl/events_subscription.h"

namespace bl {

struct IUiLoadControl : qon::IObject {
  static constexpr qon::InterfaceId iid = 0xA4AC81C8;
  virtual bool IsBootInProgress() { return false; }
};

struct IUiLoadEvents : qon::IEvents {
  virtual qon::result_t OnReadyBootCompleted() { return qon::eNotImplemented; }
};
struct IUiLoadEventsSubscription : IEventsSubscription<IUiLoadEvents> {
  static constexpr qon::InterfaceId iid = 0xADBE3BAF;
};

}  // namespace bl
