#include "background_holds.h"

#include "platform/qon/host_control.h"
#include "qon/exception.h"
#include "qon/system.h"
#include "qon/trace.h"
#include "wud_platform/bl/module_tracer.h"

namespace bl {

constexpr const char* kSource = "include\\wud_platform/bl/logic/nyq_execution_mode";

void ExecutionHold::Enter() {
  std::scoped_lock lock(m_lock);
  if (m_isHeld) return;
  m_control->Suspend();
  m_isHeld = true;
}

void ExecutionHold::Leave() {
  std::scoped_lock lock(m_lock);
  if (!m_isHeld) return;
  m_control->Resume();
  m_isHeld = false;
}

NyqExecutionModeHolder::NyqExecutionModeHolder(qon::IServiceLocator* locator,
                                               qon::objptr_t<INyqBackgroundActivityControl> control)
    : m_locator(locator), m_control(std::move(control)) {
  qon::Check(bool(m_control), kSource, 38);
}

void NyqExecutionModeHolder::Enter() {
  std::scoped_lock lock(m_lock);
  if (std::exchange(m_isHeld, true)) return;
  m_control->SuspendBackgroundActivity();
}

void NyqExecutionModeHolder::Leave() {
  {
    std::scoped_lock lock(m_lock);
    if (!std::exchange(m_isHeld, false)) return;
    m_control->ResumeBackgroundActivity();
  }
  Notify();
}

// A failure is only traced: whoever leaves this hold has others to leave after it.
void NyqExecutionModeHolder::Notify() const {
  const auto tracer = ModuleTracer();
  QON_TRACE(tracer, 700) << "bl\tNyqExecutionModeHolder\tPerform Nyq notification";
  qon::objptr_t<qon::INyqNotification> service;
  const qon::result_t found = qon::GetInterface(m_locator, service);
  qon::TraceFailedResult(tracer.Get(), kSource, 76, "GetService(INyqNotification)", found);
  if (service) qon::Guard(tracer.Get(), [&] { return service->Notify(); });
}

}  // namespace bl
