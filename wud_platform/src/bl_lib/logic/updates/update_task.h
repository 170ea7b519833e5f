// The two tasks that change the databases. They never run at the same time.
#pragma once

#include "platform/tessel/task_names.h"

namespace bl {

enum class UpdateTaskType { kNone = 0, kUpdater = 1, kRollback = 2 };

// By the name of a task or that of its type, of either width.
template <class Text>
UpdateTaskType GetUpdateTaskType(const Text& name) {
  using namespace tessel;
  if (name == profile::kUpdater || name == task_type::kUpdater) return UpdateTaskType::kUpdater;
  if (name == profile::kRollbackUpdate || name == task_type::kRollbackUpdate) {
    return UpdateTaskType::kRollback;
  }
  return UpdateTaskType::kNone;
}

}  // namespace bl
