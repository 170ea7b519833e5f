// What the module exports, and how the core connects it to its components.
#pragma once

#include <memory>

#include "platform/qon/service_locator.h"
#include "platform/qon/tracer.h"

namespace bl {

class LogicFactory;

// The exports find the components only while the factory lives.
void SetClassRegistry(const std::shared_ptr<LogicFactory>& factory);

}  // namespace bl

extern "C" {
qon::result_t qonGetObjectFactory(void* reserved, qon::ClassId clsid, qon::IObjectFactory** out);
// 1 while objects of the module live.
qon::result_t qonCanUnloadModule();
// Not to be released by the caller.
qon::ITracer* GetTracer();
}
