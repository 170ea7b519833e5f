// The drivers that see what programs do before it happens.
#pragma once

#include "qon/object.h"

namespace product {

// What they remember of objects.
struct IInterceptorsObjectDb : qon::IObject {
  static constexpr qon::InterfaceId iid = 0xF2B369DF;
  virtual qon::result_t Reset() { return qon::eNotImplemented; }
};

}  // namespace product
