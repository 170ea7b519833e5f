// Whether an update has asked for a restart.
#pragma once

#include "qon/object.h"

namespace bl {

struct IRebootAfterUpdate : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x207AA88D;
  virtual qon::result_t IsRebootRequested(bool& requested) { return qon::eNotImplemented; }
};

}  // namespace bl
