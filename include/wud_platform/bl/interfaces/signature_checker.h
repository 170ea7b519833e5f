// Checks signed data for the product's other components.
#pragma once

#include <string>

#include "platform/qon/stream.h"

namespace bl {

struct INavtSignatureChecker : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x049DF9B5;
  // The name is signed along with the data. "Invalid signature" for any reason not to trust them.
  virtual qon::result_t CheckStorage(const std::u16string& name, qon::IStream* storage) {
    return qon::eNotImplemented;
  }
};

}  // namespace bl
