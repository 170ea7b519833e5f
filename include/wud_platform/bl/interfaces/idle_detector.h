// Finds the time for tasks that nobody should notice.
#pragma once

#include "qon/object.h"

namespace bl {

struct IIdleDetector : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x43953185;
  virtual bool IsSystemIdle() { return false; }
};

// The user interface tells of the screen saver.
struct IScreenSaverStateSink : qon::IEvents {
  static constexpr qon::InterfaceId iid = 0x498DC289;
  virtual qon::result_t SetScreenSaverState(bool isRunning) { return qon::eNotImplemented; }
};

}  // namespace bl
