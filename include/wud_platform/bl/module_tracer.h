// The module's tracer, for code that has none of its own. It is the core's tracer from the core's
// initialisation to its end, and null before and after.
#pragma once

#include <memory>

#include "platform/qon/tracer.h"
#include "qon/object.h"

namespace bl {

qon::objptr_t<qon::ITracer> ModuleTracer();
void SetModuleTracer(qon::objptr_t<qon::ITracer> tracer);

namespace logic_impl {
class LogicBase;
}

// Traces the exception in flight, which a handler of events has thrown, and gives its code. The
// record stands under the tag of the component whose handler it is.
qon::result_t ManageHandlerException(const std::weak_ptr<logic_impl::LogicBase>& component = {});

}  // namespace bl
