// Puts a question to the user interfaces of all active sessions at once. Each waits for its user on
// a thread of its own, and is asked one question after the other.
#pragma once

#include <map>
#include <memory>

#include "wud_platform/bl/interfaces/ask_action_service.h"
#include "wud_platform/bl/interfaces/ui_service_locator.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {

class AskedSession;

class AskActionService final : public Logic<IAskActionService> {
 public:
  AskActionService(LogicEnvironment& environment,
                   const qon::objptr_t<IUIServiceLocator>& uiServiceLocator);

  result_t AskAction(qon::InterfaceId serviceId, AskSession ask, CancelSession cancel,
                     IAskActionFuture** future) override;

 private:
  result_t FindActiveSessions(qon::InterfaceId serviceId,
                              IUIServiceLocator::Interfaces& services) const;

  std::shared_ptr<AskedSession> GetAsked(const qon::objptr_t<qon::IObject>& service);

  const qon::objptr_t<IUIServiceLocator> m_uiServiceLocator;
  // Those whose questions are open; guarded by the component's lock.
  std::map<qon::IObject*, std::weak_ptr<AskedSession>> m_asked;
};

}  // namespace bl
