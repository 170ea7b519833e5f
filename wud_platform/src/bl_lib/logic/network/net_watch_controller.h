// Keeps the older framework's service "NetWatch" loaded, from the time when protection runs to the
// end of the product.
#pragma once

#include "common/task_manager_service.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {

class NetWatchController final : public Logic<> {
 public:
  explicit NetWatchController(LogicEnvironment& environment);
  ~NetWatchController() override;

 private:
  void OnStartupDelayed();
  result_t Acquire();

  TaskManagerService m_netWatch;  // guarded by the component's lock
};

}  // namespace bl
