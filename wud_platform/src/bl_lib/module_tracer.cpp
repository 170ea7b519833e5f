#include "wud_platform/bl/module_tracer.h"

#include <mutex>

#include "qon/exception.h"

namespace bl {
namespace {

// Never destroyed: threads of the host may still trace while the process ends.
struct Holder {
  std::mutex lock;
  qon::objptr_t<qon::ITracer> tracer;
};
Holder& TheHolder() {
  static auto* holder = new Holder;
  return *holder;
}

}  // namespace

qon::objptr_t<qon::ITracer> ModuleTracer() {
  Holder& holder = TheHolder();
  std::scoped_lock lock(holder.lock);
  return holder.tracer;
}

void SetModuleTracer(qon::objptr_t<qon::ITracer> tracer) {
  Holder& holder = TheHolder();
  {
    std::scoped_lock lock(holder.lock);
    std::swap(holder.tracer, tracer);
  }
  // The former tracer is released here, outside the lock.
}

qon::result_t ManageHandlerException() {
  return qon::ManageException(ModuleTracer().Get(), "Event handler failed: ");
}

}  // namespace bl
