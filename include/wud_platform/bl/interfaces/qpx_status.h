// Whether the product is connected to the user's portal.
#pragma once

#include "qon/object.h"

namespace bl {

struct IQpxStatus : qon::IObject {
  static constexpr qon::InterfaceId iid = 0xBD613266;
  // 0, 1 or 2
  virtual qon::result_t GetStatus(std::uint32_t& status) { return qon::eNotImplemented; }
};

}  // namespace bl
