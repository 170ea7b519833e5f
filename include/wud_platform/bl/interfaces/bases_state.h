// Databases that are out of date have a period of grace, in which the next automatic update is
// still expected and the user is not warned.
#pragma once

#include "qon/record.h"
#include "wud_platform/bl/events_subscription.h"

namespace bl {

struct IBasesState : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x2B6C058A;
  virtual qon::result_t IsInGracePeriod(bool& grace) { return qon::eNotImplemented; }
};

struct IBasesStateEvents : qon::IEvents {
  static constexpr qon::InterfaceId iid = 0x907CBE3D;
  virtual qon::result_t OnGracePeriodChanged(bool grace) { return qon::eNotImplemented; }
};
struct IBasesStateEventsSubscription : IEventsSubscription<IBasesStateEvents> {
  static constexpr qon::InterfaceId iid = 0x1A6CFA6C;
};

// Goes with the balloon about a reduced set of databases, and tells its kind.
struct BasesReducedBalloonInfo {
  static constexpr qon::SerialId serid = 0x894A2481;
  QON_FIELDS(BasesReducedBalloonInfo)
};

}  // namespace bl
