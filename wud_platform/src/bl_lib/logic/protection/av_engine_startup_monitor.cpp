#include "av_engine_startup_monitor.h"
#include "platform/tessel/messages.h"
#include "wud_platform/bl/logic_constructor.h"

namespace bl {

const LogicConstructor kConstructor = Constructs<AvEngineStartupMonitor>(0x0E784D97);

AvEngineStartupMonitor::AvEngineStartupMonitor(LogicEnvironment& environment)
    : Logic(environment, "AvEngineStartupMonitor") {
  SubscribeMessage(tessel::kEngineClass, tessel::kEngineStarted,
                   &AvEngineStartupMonitor::OnEngineStartMessage, MessageTarget::kRoot);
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
