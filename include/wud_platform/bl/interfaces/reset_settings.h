// Puts the product's settings, and those of one user, back to what they were at first.
#pragma once

#include <string>

#include "qon/object.h"

namespace bl {

struct IResetSettings : qon::IObject {
  static constexpr qon::InterfaceId iid = 0xA9901EE0;
  virtual qon::result_t Reset(const std::u16string& userId) { return qon::eNotImplemented; }
};

}  // namespace bl
