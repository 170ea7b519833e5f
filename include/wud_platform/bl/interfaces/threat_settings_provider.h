// Whether the product's settings allow for settings of threats.
#pragma once

#include "qon/object.h"

namespace bl {

struct IThreatSettingsProvider : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x33041058;
  // 0 for yes, "false" for no.
  virtual qon::result_t IsEnabled() { return qon::eNotImplemented; }
};

}  // namespace bl
