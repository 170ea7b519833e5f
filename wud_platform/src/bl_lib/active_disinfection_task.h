// The task that runs an advanced disinfection.
#pragma once

#include "platform/tessel/records/profile.h"
#include "platform/tessel/task_names.h"
#include "wud_platform/src/bl_lib/startup_helpers.h"

namespace bl {

// Whether an advanced disinfection has just ended without being done: another one may follow.
inline bool HasDisinfectionFailed(const tessel::cProfileBase& task) {
  const bool isOver = IsTaskOver(task.state) || task.state == tessel::kTaskDisabled;
  return task.name == tessel::profile::kActiveDisinfection && isOver &&
         task.state != tessel::kTaskCompleted;
}

}  // namespace bl
