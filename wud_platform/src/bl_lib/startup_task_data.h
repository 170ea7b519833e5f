// Brings the settings of a few tasks up to date with the list files that come with the databases.
#pragma once

#include <string>

#include "platform/tessel/task_manager.h"
#include "qon/record.h"
#include "wud_platform/bl/logic_environment.h"

namespace bl {

// After an installation, an upgrade or a migration: the stored settings of the tasks.
void PrepareStartupTaskData(tessel::ITaskManager& taskManager, LogicEnvironment& environment);
// Settings that the task manager has just made for a task.
void CustomizeTaskDefaults(const std::string& task, qon::RecordRef settings,
                           LogicEnvironment& environment);

}  // namespace bl
