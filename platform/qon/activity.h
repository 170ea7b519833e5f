// Tells the host that the module is busy, so that the machine is not put to sleep meanwhile.
#pragma once

#include "qon/object.h"

namespace qon {

struct IActivity : IObject {
  virtual result_t End() { return eNotImplemented; }
};

struct IActivityRegistry : IObject {
  static constexpr InterfaceId iid = 0xA4543023;
  virtual result_t Begin(ClassId component, IActivity** activity) { return eNotImplemented; }
};

}  // namespace qon
