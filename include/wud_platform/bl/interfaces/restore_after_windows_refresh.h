// Brings back what a refresh of the operating system has taken from the product.
#pragma once

#include "qon/object.h"

namespace bl {

struct IRestoreAfterWindowsRefresh : qon::IObject {
  static constexpr qon::InterfaceId iid = 0xAE37BA11;
  // 0 when something was restored.
  virtual qon::result_t Restore() { return qon::eNotImplemented; }
};

}  // namespace bl
