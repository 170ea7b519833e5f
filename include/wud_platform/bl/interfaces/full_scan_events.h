// Tells of the scans that look at the whole machine, whatever the user calls them.
#pragma once

#include <functional>

#include "qon/object.h"
#include "wud_platform/bl/signal.h"

namespace tessel {
struct cProfileBase;
}

namespace bl {

struct IFullScanEventSource : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x03F8D9BF;
  // Called for every change of such a task's state.
  using StateChanged = std::function<void(const tessel::cProfileBase& task)>;
  virtual Connection SubscribeFullScanEvents(StateChanged handler) { return {}; }
};

}  // namespace bl
