// Tests the filters of in-product content for others.
#pragma once

#include <string>
#include <utility>
#include <vector>

#include "qon/object.h"

namespace bl {

struct IAdditionalDataFilter : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x045D2A5F;
  // Names of filters with their values. 0 when all let this product pass, else "false".
  virtual qon::result_t Match(
      const std::vector<std::pair<std::u16string, std::u16string>>& filters) {
    return qon::eNotImplemented;
  }
};

}  // namespace bl
