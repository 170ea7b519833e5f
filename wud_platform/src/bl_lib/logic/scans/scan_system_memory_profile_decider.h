// Lets the scan of the system's memory run, whatever resources the machine saves.
#pragma once

#include "wud_platform/bl/interfaces/resource_saving_task_manager.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {

class ScanSystemMemoryProfileDecider final : public Logic<> {
 public:
  ScanSystemMemoryProfileDecider(LogicEnvironment& environment,
                                 qon::objptr_t<IResourceSavingTaskManager> taskManager);

 private:
  const qon::objptr_t<IResourceSavingTaskManager> m_taskManager;
};

}  // namespace bl
