#include "av_engine_startup_monitor.h"
#include "wud_platform/bl/logic_constructor.h"

namespace bl {

const LogicConstructor kConstructor = Constructs<AvEngineStartupMonitor>(0x0E784D97);

AvEngineStartupMonitor::AvEngineStartupMonitor(LogicEnvironment& environment)
    : Logic(environment, "AvEngineStartupMonitor") {
  SubscribeMessage(0xE7491CD3, 0x1005, &AvEngineStartupMonitor::OnEngineStartMessage,
                   MessageTarget::kRoot);
}

result_t AvEngineStartupMonitor::IsStarted(bool& started) {
  started = m_started;
  return qon::sOk;
}

void AvEngineStartupMonitor::OnEngineStartMessage() {
  if (m_started.exchange(true)) return;
  QON_TRACE(Tracer(), 700) << "av engine start detected";
  NotifySinks(&IAvEngineStartupEvents::OnAvEngineStarted);
}

}  // namespace bl
