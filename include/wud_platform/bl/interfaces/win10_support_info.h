// Whether the product's drivers support what newer versions of Windows offer.
#pragma once

#include "qon/object.h"

namespace bl {

struct IWin10SupportInfo : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x35D396DE;
  virtual qon::result_t IsDeviceGuardSupported(bool& supported) { return qon::eNotImplemented; }
  virtual qon::result_t IsTivgarSupported(bool& supported) { return qon::eNotImplemented; }
};

}  // namespace bl
