/*
 * Answers whether Device Guard is on by asking the host's ISystemInfo anew at each call, keeping
 * no state of its own.
 */
#include "device_guard_logic.h"

#include "platform/qon/system_info.h"
#include "qon/system.h"
#include "wud_platform/bl/logic_constructor.h"

namespace bl {

const LogicConstructor kConstructor = Constructs<DeviceGuardLogic>(0xDE2C1ADA);

DeviceGuardLogic::DeviceGuardLogic(LogicEnvironment& environment)
    : Logic(environment, "DeviceGuardLogic") {}

result_t DeviceGuardLogic::IsDeviceGuardEnabled(bool& enabled) {
  // Set before the lookup, so that a caller who ignores the error reads false and not an old
  // value.
  enabled = false;
  qon::objptr_t<qon::ISystemInfo> systemInfo;
  const result_t found =
      TraceFailedResult(Tracer(), "logic\\device_guard_logic", 0,
                        "qon::GetInterface(GetServiceLocator(), systemInfo.Ref())",
                        qon::GetInterface(GetServiceLocator(), systemInfo));
  return qon::QON_SUCCEEDED(found) ? systemInfo->GetDeviceGuardState(enabled) : found;
}

}  // namespace bl
