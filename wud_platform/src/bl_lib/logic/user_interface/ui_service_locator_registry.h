// Keeps the service locators of the user interfaces, one for each session. They live in other
// processes: a call may come back to the registry on another thread, take for ever, or fail because
// the process is gone. So no lock is held during such a call, a session that does not answer in
// time counts as one without the interface, and a locator whose process is gone is forgotten.
#pragma once

#include <map>
#include <set>

#include "wud_platform/bl/interfaces/ui_service_locator.h"
#include "wud_platform/bl/logic_base.h"
#include "wud_platform/bl/outside_calls.h"

namespace bl {

class UIServiceLocatorRegistry final
    : public Logic<IUIServiceLocatorRegistrar,
                   EventsSubscriptionImpl<IUIServiceLocatorEventsSubscription>, IUIServiceLocator> {
 public:
  explicit UIServiceLocatorRegistry(LogicEnvironment& environment);

  result_t RegisterServiceLocator(std::uint64_t uiSessionId,
                                  qon::IServiceLocator* locator) override;
  result_t UnregisterServiceLocator(std::uint64_t uiSessionId) override;

  result_t GetActiveSessionsServiceLocators(Locators& locators) override;
  result_t GetServiceLocator(std::uint64_t uiSessionId, qon::IServiceLocator** locator) override;
  result_t GetActiveSessionsInterfaces(qon::InterfaceId id, qon::ClassId clsid,
                                       Interfaces& interfaces) override;
  result_t GetSessionInterface(std::uint64_t uiSessionId, qon::InterfaceId id, qon::ClassId clsid,
                               void** out) override;
  result_t GetAllSessionsInterfaces(qon::InterfaceId id, qon::ClassId clsid,
                                    Interfaces& interfaces) override;

 private:
  using Locator = qon::objptr_t<qon::IServiceLocator>;
  struct UserInterface {
    std::shared_ptr<void> hold;  // goes last
    Locator locator;
    std::shared_ptr<OutsideCalls> calls;
  };
  using UserInterfaces = std::map<std::uint64_t, UserInterface>;
  struct Answer {
    result_t result = qon::eCancelled;
    qon::objptr_t<qon::IObject> object;
  };

  void OnStop();
  UserInterfaces GetAll();
  result_t GetActiveSessions(std::set<std::uint64_t>& sessions);
  result_t GetActive(UserInterfaces& active);
  std::vector<Answer> Ask(const UserInterfaces& userInterfaces, qon::InterfaceId id,
                          qon::ClassId clsid);
  void TraceFailure(std::uint64_t uiSessionId, qon::InterfaceId id, result_t result) const;
  void DropInBackground(const Locator& locator);
  result_t Drop(const Locator& locator);

  // Guarded by the component's lock.
  UserInterfaces m_userInterfaces;
  bool m_isStopped = false;
};

}  // namespace bl
