/*
 * Answers from a table in the locked machine state; a metric that has no entry there yields 0.
 */
#include "platform/windows/system_metrics.h"

#include "platform/testing/system_metrics.h"
#include "platform/windows/machine_state.h"

namespace windows {

std::int32_t GetSystemMetrics(SystemMetric metric) {
  LockedMachine machine;
  const auto& metrics = machine->Part<fake::SystemMetrics>();
  const auto found = metrics.find(metric);
  return found == metrics.end() ? 0 : found->second;
}

}  // namespace windows
