// Every user interface of the product has services of its own, such as the question to the user
// about a threat. It registers its service locator for its session; components find the services of
// all sessions here.
#pragma once

#include <cstdint>
#include <vector>

#include "platform/qon/service_locator.h"
#include "wud_platform/bl/events_subscription.h"

namespace bl {

struct IUIServiceLocatorRegistrar : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x03E159B3;
  // Replaces an earlier locator of the session.
  virtual qon::result_t RegisterServiceLocator(std::uint64_t uiSessionId,
                                               qon::IServiceLocator* locator) {
    return qon::eNotImplemented;
  }
  virtual qon::result_t UnregisterServiceLocator(std::uint64_t uiSessionId) {
    return qon::eNotImplemented;
  }
};

struct IUIServiceLocatorEvents : qon::IEvents {
  virtual qon::result_t OnServiceLocatorRegistered(std::uint64_t uiSessionId) {
    return qon::eNotImplemented;
  }
};
struct IUIServiceLocatorEventsSubscription : IEventsSubscription<IUIServiceLocatorEvents> {
  static constexpr qon::InterfaceId iid = 0x4CAA891B;
};

// Active sessions are those that Windows reports as such. All operations answer "not found" when
// they find nothing. The interfaces that they put into a list are those that were asked for.
struct IUIServiceLocator : qon::IObject {
  static constexpr qon::InterfaceId iid = 0xF15D3F70;
  using Locators = std::vector<qon::objptr_t<qon::IServiceLocator>>;
  using Interfaces = std::vector<qon::objptr_t<qon::IObject>>;

  virtual qon::result_t GetActiveSessionsServiceLocators(Locators& locators) {
    return qon::eNotImplemented;
  }
  virtual qon::result_t GetServiceLocator(std::uint64_t uiSessionId,
                                          qon::IServiceLocator** locator) {
    return qon::eNotImplemented;
  }
  // Adds to the list. Passes over sessions that fail, and fails only when nobody is left.
  virtual qon::result_t GetActiveSessionsInterfaces(qon::InterfaceId id, qon::ClassId clsid,
                                                    Interfaces& interfaces) {
    return qon::eNotImplemented;
  }
  virtual qon::result_t GetSessionInterface(std::uint64_t uiSessionId, qon::InterfaceId id,
                                            qon::ClassId clsid, void** out) {
    return qon::eNotImplemented;
  }
  // Passes over sessions that fail.
  virtual qon::result_t GetAllSessionsInterfaces(qon::InterfaceId id, qon::ClassId clsid,
                                                 Interfaces& interfaces) {
    return qon::eNotImplemented;
  }
};

}  // namespace bl
