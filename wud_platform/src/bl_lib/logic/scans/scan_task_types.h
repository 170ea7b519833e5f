// What the task manager's names and states of scans are to a user interface.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "wud_platform/bl/interfaces/scan_task_state.h"

namespace bl {

// The name of the profile. It throws for what is no kind of scan, as the other direction does.
std::string ConvertTaskType(ScanTaskType type);
ScanTaskType ConvertTaskName(std::u16string_view profileName);

ScanTaskStateValue ConvertTaskState(std::uint32_t state);

// Statistics count seconds since 1970 and have a value for no time.
std::optional<std::uint64_t> ConvertTaskTime(std::uint32_t seconds);

}  // namespace bl
