// The host as the module's components meet it. One that is busy refuses a call that it takes a
// moment later: so each call is made up to three times, one right after the other, and none of its
// callers need see to that. What is missing stays so, and the start of a task is asked for once.
#pragma once

#include <memory>

#include "platform/qon/service_locator.h"
#include "platform/tessel/task_manager.h"

namespace bl {

class LogicEnvironment;

// Also finds the host's timer and thread pools as patient ones.
qon::objptr_t<qon::IServiceLocator> MakePatientLocator(qon::IServiceLocator* host);

std::unique_ptr<tessel::ITaskManager> MakePatientTaskManager(const LogicEnvironment& environment);

}  // namespace bl
