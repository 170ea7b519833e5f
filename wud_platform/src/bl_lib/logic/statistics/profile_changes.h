// Decides which settings of a task are worth a report when they change.
#pragma once

#include <vector>

#include "platform/tessel/records/profile.h"
#include "settings_changes.h"

namespace bl {

// What a user has changed of a task, as statistics name it. Passwords and the names of users are
// named, but not told.
std::vector<SettingsChange> GetProfileChanges(const tessel::cCfg& old, const tessel::cCfg& now);

}  // namespace bl
