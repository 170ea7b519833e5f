// Keeps the older framework's service "NetWatch" loaded, from the time when protection runs to the
// end of the product.
#pragma once

#include <memory>

#include "platform/tessel/root.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {

class NetWatchController final : public Logic<> {
 public:
  explicit NetWatchController(LogicEnvironment& environment);
  ~NetWatchController() override { GiveBack(); }

 private:
  void Acquire();
  void GiveBack();

  std::shared_ptr<tessel::Object> m_netWatch;  // guarded by the component's lock
};

}  // namespace bl
