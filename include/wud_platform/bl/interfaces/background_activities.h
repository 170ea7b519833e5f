// Holds off what the anti-malware component does in the background.
#pragma once

#include "qon/object.h"

namespace bl {

// Each who suspends the activities resumes them once.
struct IAMBackgroundActivitiesControl : qon::IObject {
  static constexpr qon::InterfaceId iid = 0xDF4FDF4A;
  virtual qon::result_t Suspend() { return qon::eNotImplemented; }
  virtual qon::result_t Resume() { return qon::eNotImplemented; }
};

struct IAMBackgroundActivitiesState : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x32230CE6;
  virtual qon::result_t IsAllowed(bool& allowed) { return qon::eNotImplemented; }
};

}  // namespace bl
