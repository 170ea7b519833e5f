// Advanced (also "active") disinfection: a scan that removes what resists, with a restart of the
// machine, and what is to be done after that. There is one at a time, and after one that was
// completed none before the restart.
#pragma once

#include "qon/record.h"
#include "wud_platform/bl/events_subscription.h"

namespace bl {

struct IActiveDisinfectionManager : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x2CD647E1;
  // 1 for yes, 0 for no.
  virtual qon::result_t CanStartAdvancedDisinfection() { return qon::eNotImplemented; }
  // The user has cleaned up after it.
  virtual qon::result_t ResetOhvCleanupNeed() { return qon::eNotImplemented; }
  virtual qon::result_t StartFullScanIfNeeded() { return qon::eNotImplemented; }
  // One was completed, and the machine has not restarted since; the service may have.
  virtual bool IsDisinfectionDone() { return false; }
};

struct IActiveDisinfectionEvents : qon::IEvents {
  static constexpr qon::InterfaceId iid = 0x6EB3B94D;
  virtual qon::result_t OnActiveDisinfectionStarted() { return qon::eNotImplemented; }
};
struct IActiveDisinfectionEventsSubscription : IEventsSubscription<IActiveDisinfectionEvents> {
  static constexpr qon::InterfaceId iid = 0x7ADD34E0;
};

struct IAdvancedDisinfectionService : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x7FC43B9F;
  // The request is a tessel::cAskObjectAction about the threat that made it necessary.
  virtual qon::result_t StartAdvancedDisinfectionAsync(qon::RecordRef request) {
    return qon::eNotImplemented;
  }
  virtual qon::result_t StartActiveDisinfectTask(bool waitForStart, std::uint32_t& taskId) {
    return qon::eNotImplemented;
  }
};

}  // namespace bl
