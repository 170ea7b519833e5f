/*
 * Registers a decider with the resource saving task manager that answers true for the system
 * memory scan and false for other tasks.
 */
#include "scan_system_memory_profile_decider.h"

#include "platform/tessel/task_names.h"
#include "wud_platform/bl/logic_constructor.h"

namespace bl {
namespace {

// The first argument plays no part, and the name must match exactly, case included.
bool IsForcedToRun(const std::string&, const std::string& taskName) {
  return tessel::profile::kSystemMemoryScan == taskName;
}

}  // namespace

const LogicConstructor kConstructor =
    Constructs<ScanSystemMemoryProfileDecider, IResourceSavingTaskManager>(0x9DCA9015);

ScanSystemMemoryProfileDecider::ScanSystemMemoryProfileDecider(
    LogicEnvironment& environment, qon::objptr_t<IResourceSavingTaskManager> taskManager)
    : Logic(environment, "ScanSystemMemoryProfileDecider"), m_taskManager(std::move(taskManager)) {
  // The component holds the connection, so the decider is withdrawn when the component goes.
  AddConnection(m_taskManager->SubscribeForceRun(&IsForcedToRun));
}

}  // namespace bl
