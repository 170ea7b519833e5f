// After its installation the product is in init mode until a user interface has done the first
// steps with the user.
#pragma once

#include "wud_platform/bl/events_subscription.h"

namespace bl {

struct IInitModeResetter : qon::IObject {
  static constexpr qon::InterfaceId iid = 0xBD9AC301;
  virtual qon::result_t ResetInitMode() { return qon::eNotImplemented; }
  // 0 tells the caller to do the first steps. All others wait here until that is done, and get
  // "false", or until it is their turn, as whoever was told so has gone.
  virtual qon::result_t WaitForInitModeEnd() { return qon::eNotImplemented; }
};

struct IInitModeEvents : qon::IEvents {
  static constexpr qon::InterfaceId iid = 0x2EB97F51;
  virtual qon::result_t OnInitModeReset() { return qon::eNotImplemented; }
};
struct IInitModeEventsSubscription : IEventsSubscription<IInitModeEvents> {
  static constexpr qon::InterfaceId iid = 0x4923F6BF;
};

}  // namespace bl
