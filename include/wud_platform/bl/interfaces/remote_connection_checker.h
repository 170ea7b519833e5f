// Which programs may use the product's services from outside, and how many of them.
#pragma once

#include <string>

#include "platform/qon/service_locator.h"

namespace bl {

struct IServiceLocatorReceiver : qon::IObject {
  virtual qon::result_t SetServiceLocator(qon::IServiceLocator* locator) {
    return qon::eNotImplemented;
  }
};

struct IRemoteConnectionChecker : qon::IObject {
  static constexpr qon::InterfaceId iid = 0xB6CA11AB;
  // Gives the receiver the services that the client may use. A client that is refused ("access
  // denied") gets none.
  virtual qon::result_t OnRemoteConnection(std::uint32_t processId, const std::string& clientId,
                                           bool& fullAccess, IServiceLocatorReceiver* receiver) {
    return qon::eNotImplemented;
  }
};

}  // namespace bl
