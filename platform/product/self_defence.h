// The driver that guards the product's own files, keys and processes.
#pragma once

#include <string>

#include "qon/object.h"

namespace product {

struct IBsodAssert : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x7AA0425C;
  virtual qon::result_t Enable() { return qon::eNotImplemented; }
};

}  // namespace product
