// Passes on what the host knows of Windows Device Guard.
#pragma once

#include "wud_platform/bl/interfaces/device_guard_state.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {

class DeviceGuardLogic final : public Logic<IDeviceGuardState> {
 public:
  explicit DeviceGuardLogic(LogicEnvironment& environment);

  result_t IsDeviceGuardEnabled(bool& enabled) override;
};

}  // namespace bl
