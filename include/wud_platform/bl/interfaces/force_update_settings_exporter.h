// Saves the product's settings for the new version that is about to replace it.
#pragma once

#include "qon/object.h"

namespace bl {

struct IForceUpdateSettingsExporter : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x95116D4E;
  // Only begins the export.
  virtual qon::result_t RequestExport() { return qon::eNotImplemented; }
};

}  // namespace bl
