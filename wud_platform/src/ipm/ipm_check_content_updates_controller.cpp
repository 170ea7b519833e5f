#include "ipm_check_content_updates_controller.h"

#include "content_updates.h"
#include "qon/system.h"
#include "wud_platform/bl/logic_constructor.h"

namespace bl::ipm {

const LogicConstructor kConstructor = Constructs<IPMCheckContentUpdatesController>(0x104C23C5);

IPMCheckContentUpdatesController::IPMCheckContentUpdatesController(LogicEnvironment& environment)
    : PipelinedLogic(environment, "ipm_check_content_updates_controller") {
  Connect(Signals().OnStartup, &IPMCheckContentUpdatesController::OnStartup);
  Connect(Signals().OnProductStateChanged,
          &IPMCheckContentUpdatesController::OnProductStateChanged);
  Connect(Signals().OnLocalizationChanged,
          &IPMCheckContentUpdatesController::OnLocalizationChanged);
  Connect(Signals().OnScheduledEvent, &IPMCheckContentUpdatesController::OnScheduledEvent);
}

void IPMCheckContentUpdatesController::OnStartup(bool) {
  std::unique_lock lock(Lock());
  m_isReady = true;
  const bool isRequested = m_isRequested;
  lock.unlock();
  if (isRequested) CheckContentUpdates();
}

void IPMCheckContentUpdatesController::OnScheduledEvent(std::uint32_t id) {
  if (id == kNewsCheckSchedule) CheckContentUpdates();
}

void IPMCheckContentUpdatesController::CheckContentUpdates() {
  QON_TRACE(Tracer(), 700) << "CheckContentUpdates";
  {
    std::scoped_lock lock(Lock());
    m_isRequested = true;
    if (!m_isReady) return;
  }
  PostTask([this] {
    qon::objptr_t<IContentUpdatesChecker> checker;
    result_t result = qon::GetInterface(GetServiceLocator(), checker);
    if (qon::QON_SUCCEEDED(result)) result = checker->CheckContentUpdates();
    QON_TRACE(Tracer(), 700) << "CheckContentUpdates, err = " << qon::Hex(result);
  });
}

}  // namespace bl::ipm
