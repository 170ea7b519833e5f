#include "net_watch_controller.h"

#include "platform/tessel/task_manager.h"
#include "wud_platform/bl/bl_core.h"
#include "wud_platform/bl/logic_constructor.h"

namespace bl {

const LogicConstructor kConstructor = Constructs<NetWatchController>(0x8C677082);

NetWatchController::NetWatchController(LogicEnvironment& environment)
    : Logic(environment, "NetWatchController") {
  Connect(Signals().OnStartupDelayed, &NetWatchController::Acquire);
}

void NetWatchController::Acquire() {
  const auto core = Environment().Core();
  tessel::ITaskManager* tasks = core ? core->TaskManager() : nullptr;
  std::scoped_lock lock(Lock());
  if (m_netWatch || !tasks) return;
  QON_TRACE(Tracer(), 700) << "Acquire NetWatch";
  tessel::Object* service = nullptr;
  tasks->GetService(core.get(), tessel::task_service::kNetWatch, &service);
  if (!service) return;
  m_netWatch = {service, [tasks](tessel::Object* object) { tasks->ReleaseService(object); }};
}

void NetWatchController::GiveBack() {
  std::scoped_lock lock(Lock());
  if (!m_netWatch) return;
  QON_TRACE(Tracer(), 700) << "Release NetWatch";
  m_netWatch = nullptr;
}

}  // namespace bl
