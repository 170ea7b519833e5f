// Replaces variables in the texts of a task's settings, before the task gets them.
#pragma once

#include "qon/record.h"

namespace bl {

// Only texts that their record names as such; inner records are looked through as well. What the
// host cannot expand stays as it is.
void ExpandSettingsStrings(qon::RecordRef settings);

}  // namespace bl
