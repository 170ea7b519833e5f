// Whether nobody works at the machine: its user's session is locked or gone.
#pragma once

#include <functional>

#include "qon/object.h"
#include "wud_platform/bl/signal.h"

namespace bl {

struct IStationLocked : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x35D32991;
  virtual bool IsStationLocked() { return false; }
  virtual Connection SubscribeLockStateChanged(std::function<void(bool isLocked)> handler) {
    return {};
  }
};

}  // namespace bl
