// Brings the settings of a few tasks up to date with the list files that come with the databases.
#pragma once

#include <map>
#include <string>

#include "qon/record.h"
#include "wud_platform/bl/logic_environment.h"
#include "wud_platform/bl/retried_step.h"

namespace bl {

// After an installation, an upgrade or a migration: a step for the stored settings of each task.
// The environment must live as long.
std::map<std::string, RetriedStep::Step> PrepareStartupTaskData(LogicEnvironment& environment);
// Settings that the task manager has just made for a task.
void CustomizeTaskDefaults(const std::string& task, qon::RecordRef settings,
                           LogicEnvironment& environment);

}  // namespace bl
