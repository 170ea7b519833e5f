#include "common/task_manager_service.h"

#include "platform/tessel/task_manager.h"
#include "qon/exception.h"
#include "wud_platform/bl/bl_core.h"
#include "wud_platform/bl/module_tracer.h"

namespace bl {

qon::result_t GetTaskManagerService(const LogicEnvironment& environment, std::string_view name,
                                    TaskManagerService& service) {
  const auto core = environment.Core();
  tessel::ITaskManager* const tasks = core ? core->TaskManager() : nullptr;
  if (!tasks) return qon::eNotReady;
  tessel::Object* found = nullptr;
  const qon::result_t result = tasks->GetService(core.get(), name, &found);
  if (!found) return qon::QON_SUCCEEDED(result) ? qon::eNotFound : result;
  service = {found, [tasks](tessel::Object* lent) {
               qon::Guard(ModuleTracer().Get(), [&] { return tasks->ReleaseService(lent); });
             }};
  return qon::sOk;
}

}  // namespace bl
