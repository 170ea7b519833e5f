// Brings the settings of the host intrusion prevention up to date with its database.
#pragma once

#include "qon/object.h"
#include "qon/record.h"

namespace bl {

struct IHipsSettingsCustomizer : qon::IObject {
  static constexpr qon::InterfaceId iid = 0xD6240496;
  // Whether the record now holds the merged settings.
  virtual bool MergeSettingsWithDatabase(qon::RecordRef settings) { return false; }
};

}  // namespace bl
