// The metrics that are not 0:
//
//   machine->Part<fake::SystemMetrics>()[windows::SM_SERVERR2] = 1;
#pragma once

#include <map>

#include "platform/windows/system_metrics.h"

namespace fake {

struct SystemMetrics : std::map<windows::SystemMetric, std::int32_t> {};

}  // namespace fake
