/*
 * Joins new signals and a new dispatcher in one environment, and lends the host's tracer to the
 * module until the destructor takes it back.
 */
#include "test_environment.h"

#include "wud_platform/bl/module_tracer.h"

namespace bl {

TestEnvironment::TestEnvironment(BlCore* core)
    : tessel(Locator()),
      signals(std::make_shared<SignalHub>()),
      dispatcher(CreateMessageDispatcher(nullptr)),
      m_environment(qon::MakeObject<LogicEnvironment>(Locator(), signals, core, dispatcher)) {
  SetModuleTracer(tracer);
}

TestEnvironment::~TestEnvironment() { SetModuleTracer(nullptr); }

}  // namespace bl
