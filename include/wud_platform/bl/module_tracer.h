// The module's tracer, for code that has none of its own. It is the core's tracer from the core's
// initialisation to its end, and null before and after.
#pragma once

#include "platform/qon/tracer.h"
#include "qon/object.h"

namespace bl {

qon::objptr_t<qon::ITracer> ModuleTracer();
void SetModuleTracer(qon::objptr_t<qon::ITracer> tracer);

// Traces the exception in flight, which a handler of events has thrown, and gives its code.
qon::result_t ManageHandlerException();

}  // namespace bl
