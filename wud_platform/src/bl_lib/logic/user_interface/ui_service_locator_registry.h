// Keeps the service locators of the user interfaces, one for each session. They live in other
// processes: a call may come back to the registry on another thread, take for ever, or fail because
// the process is gone. So no lock is held during such a call, and a locator that fails in that way
// is forgotten.
#pragma once

#include <map>
#include <set>

#include "wud_platform/bl/interfaces/ui_service_locator.h"
#include "wud_platform/bl/logic_base.h"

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
  using LocatorMap = std::map<std::uint64_t, Locator>;

  void OnStop();
  LocatorMap GetAll();
  result_t GetActiveSessions(std::set<std::uint64_t>& sessions);
  result_t AskSession(std::uint64_t uiSessionId, const Locator& locator, qon::InterfaceId id,
                      qon::ClassId clsid, void** out);
  void DropInBackground(const Locator& locator);
  result_t Drop(const Locator& locator);

  // Guarded by the component's lock.
  LocatorMap m_locators;
  bool m_isStopped = false;
};

}  // namespace bl
