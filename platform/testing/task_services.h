// The newer way to the tasks of a TaskManager, for a host that has one:
//
//   fake::ServeTasks(host, tasks);
//
// The task manager must outlive the host's services.
#pragma once

#include "platform/tessel/task_manager.h"
#include "platform/testing/host.h"

namespace fake {

void ServeTasks(Host& host, tessel::ITaskManager& tasks);

}  // namespace fake
