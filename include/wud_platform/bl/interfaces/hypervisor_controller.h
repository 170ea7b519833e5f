// Whether the product may use the processor's virtualisation to protect browsers.
#pragma once

#include "qon/object.h"

namespace bl {

struct IHypervisorController : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x48594744;
  virtual qon::result_t IsHypervisorAllowed(bool& allowed) { return qon::eNotImplemented; }
};

}  // namespace bl
