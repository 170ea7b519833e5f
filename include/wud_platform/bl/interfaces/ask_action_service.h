// Puts one question to the user interfaces of all active sessions. The first that answers decides,
// and the question is withdrawn from the others.
//
//   qon::objptr_t<IAskActionFuture> future;
//   if (service->AskAction(IAskSomething::iid, ask, cancel, future.Ref()) == qon::sOk)
//     result = future->WaitForResult(answer);
#pragma once

#include <functional>

#include "platform/qon/service_locator.h"
#include "qon/object.h"
#include "qon/variant.h"

namespace bl {

struct IAskActionFuture : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x6FE18C4F;
  virtual qon::result_t CancelWaiting() { return qon::eNotImplemented; }
  // Waits without limit. "Cancelled", or what the session that was first has answered.
  virtual qon::result_t WaitForResult(qon::anyptr_t& answer) { return qon::eNotImplemented; }
};

struct IAskActionService : qon::IObject {
  static constexpr qon::InterfaceId iid = 0xE43AC77C;
  // `session` is the interface that the question is for, as a user interface offers it.
  using AskSession = std::function<qon::result_t(qon::IServiceLocator* locator,
                                                 qon::IObject* session, qon::anyptr_t& answer)>;
  using CancelSession = std::function<void(qon::IObject* session)>;

  // Unless it answers 0 nobody was asked: then the future, though it is given, never ends by
  // itself.
  virtual qon::result_t AskAction(qon::InterfaceId serviceId, AskSession ask, CancelSession cancel,
                                  IAskActionFuture** future) {
    return qon::eNotImplemented;
  }
};

}  // namespace bl
