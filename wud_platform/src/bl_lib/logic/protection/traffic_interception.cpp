#include "traffic_interception.h"

#include "qon/sync.h"
#include "qon/system.h"
#include "wud_platform/bl/logic_constructor.h"

namespace bl {

const LogicConstructor kConstructor = Constructs<TrafficInterception>(0xDF3F2E97);

TrafficInterception::TrafficInterception(LogicEnvironment& environment)
    : Logic(environment, nullptr) {
  if (!IsVarnAvailable()) {
    QON_TRACE(Tracer(), 700) << "Varn is not available. Skip logic initialization";
    return;
  }
  Connect(Signals().OnStartupDelayed, &TrafficInterception::OnStartupDelayed);
  Connect(Signals().OnStop, &TrafficInterception::ReleaseService);
}

void TrafficInterception::OnStartupDelayed() {
  RetryUntilDone(&TrafficInterception::AcquireService);
}

void TrafficInterception::AcquireService() {
  qon::objptr_t<product::ITrafficInterception> service;
  qon::CheckResult(qon::GetInterface(GetServiceLocator(), service), "traffic_interception", 37);
  std::scoped_lock lock(Lock());
  std::swap(m_service, service);
}

void TrafficInterception::ReleaseService() { qon::TakeUnder(Lock(), m_service); }

}  // namespace bl
