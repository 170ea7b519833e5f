// Gives the product's own profiles the names that users know them by.
#pragma once

#include <string>
#include <vector>

#include "qon/object.h"

namespace bl {

struct IFixProfileNames : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x330622E3;
  virtual void AddProfileNames(const std::vector<std::string>& names) {}
};

}  // namespace bl
