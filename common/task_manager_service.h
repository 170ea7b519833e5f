// The services of the older framework, which its task manager lends.
#pragma once

#include <memory>
#include <string_view>

#include "platform/tessel/root.h"
#include "wud_platform/bl/logic_environment.h"

namespace bl {

// The task manager gets the service back with the last copy of the pointer.
using TaskManagerService = std::shared_ptr<tessel::Object>;

qon::result_t GetTaskManagerService(const LogicEnvironment& environment, std::string_view name,
                                    TaskManagerService& service);

}  // namespace bl
