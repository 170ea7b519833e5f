#include "wud_platform/bl/module_tracer.h"

#include <mutex>
#include <utility>

#include "qon/exception.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {
namespace {

// Never destroyed, but given back with the core: threads of the host may still trace while the
// process ends, and the module may be unloaded long before.
std::mutex g_lock;
qon::ITracer* g_tracer = nullptr;  // with one reference

}  // namespace

qon::objptr_t<qon::ITracer> ModuleTracer() {
  std::scoped_lock lock(g_lock);
  return g_tracer;
}

void SetModuleTracer(qon::objptr_t<qon::ITracer> tracer) {
  {
    std::scoped_lock lock(g_lock);
    tracer = qon::objptr_t<qon::ITracer>::Adopt(std::exchange(g_tracer, tracer.Detach()));
  }
  // The former tracer is released here, outside the lock.
}

qon::result_t ManageHandlerException(const std::weak_ptr<logic_impl::LogicBase>& component) {
  const auto owner = component.lock();
  const qon::objptr_t<qon::ITracer> tracer = owner ? owner->Tracer() : ModuleTracer();
  return qon::ManageException(tracer.Get(), "Event handler failed: ");
}

}  // namespace bl
