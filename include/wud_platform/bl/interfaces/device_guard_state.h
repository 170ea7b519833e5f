// Whether Windows Device Guard is on.
#pragma once

#include "qon/object.h"

namespace bl {

struct IDeviceGuardState : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x76D18A6B;
  virtual qon::result_t IsDeviceGuardEnabled(bool& enabled) { return qon::eNotImplemented; }
};

}  // namespace bl
