#include "net_watch_controller.h"

#include "platform/tessel/task_names.h"
#include "wud_platform/bl/logic_constructor.h"

namespace bl {

const LogicConstructor kConstructor = Constructs<NetWatchController>(0x8C677082);

NetWatchController::NetWatchController(LogicEnvironment& environment)
    : Logic(environment, "NetWatchController") {
  Connect(Signals().OnStartupDelayed, &NetWatchController::OnStartupDelayed);
}

void NetWatchController::OnStartupDelayed() { RetryUntilDone(&NetWatchController::Acquire); }

result_t NetWatchController::Acquire() {
  std::scoped_lock lock(Lock());
  if (m_netWatch) return qon::sFalse;
  const result_t result =
      GetTaskManagerService(Environment(), tessel::task_service::kNetWatch, m_netWatch);
  if (qon::QON_SUCCEEDED(result)) QON_TRACE(Tracer(), 700) << "Acquire NetWatch";
  return result;
}

NetWatchController::~NetWatchController() {
  if (m_netWatch) QON_TRACE(Tracer(), 700) << "Release NetWatch";
}

}  // namespace bl
