// Puts a question to the user interfaces of all active sessions at once. Each waits for its user on
// a thread of the pool.
#pragma once

#include "wud_platform/bl/interfaces/ask_action_service.h"
#include "wud_platform/bl/interfaces/ui_service_locator.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {

class AskActionService final : public Logic<IAskActionService> {
 public:
  AskActionService(LogicEnvironment& environment,
                   const qon::objptr_t<IUIServiceLocator>& uiServiceLocator);

  result_t AskAction(qon::InterfaceId serviceId, AskSession ask, CancelSession cancel,
                     IAskActionFuture** future) override;

 private:
  result_t FindActiveSessions(qon::InterfaceId serviceId,
                              IUIServiceLocator::Interfaces& services) const;

  const qon::objptr_t<IUIServiceLocator> m_uiServiceLocator;
};

}  // namespace bl
