// What the host's managers answer: task manager, task scheduler, settings manager and service
// manager have result codes of their own.
#pragma once

#include <string>

#include "qon/result.h"

namespace bl {

// Other codes get their general text.
const char16_t* ManagerResultToText(qon::result_t code);

// "failed, Task already exists (0x86410002)"
std::u16string DescribeManagerResult(qon::result_t code);

}  // namespace bl
