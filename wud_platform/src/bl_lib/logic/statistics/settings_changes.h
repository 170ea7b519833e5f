// What a user has changed in the settings of a task, field by field.
#pragma once

#include <string>
#include <vector>

#include "qon/record.h"

namespace bl {

struct SettingsChange {
  std::string path;  // "settings.schedule.hour"
  // Both empty where more than one number or text has changed, such as a list.
  qon::variant_t oldValue;
  qon::variant_t newValue;
};

// The differences of two records of the same type, each under the prefix. "Not matched" when the
// new record is of another type, at whatever depth: what stands there counts as one change.
qon::result_t CompareSettings(std::string_view prefix, qon::RecordRef oldSettings,
                              qon::RecordRef newSettings, std::vector<SettingsChange>& changes);

}  // namespace bl
