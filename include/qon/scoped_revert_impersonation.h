// Lets a thread that acts for a user act as the service itself for a while:
//
//   ScopedRevertImpersonation asService(Tracer());
//   … what belongs to the machine …
#pragma once

#include <optional>

#include "platform/qon/tracer.h"
#include "platform/windows/security.h"
#include "qon/object.h"

namespace qon {

// Makes the thread act for the user again. When that fails it must not go on with the service's
// rights: it is left with none, if the system allows that.
void ImpersonateAgain(const windows::Token& user, ITracer* tracer);

class ScopedRevertImpersonation {
 public:
  // Does nothing in a thread that acts as the service already.
  explicit ScopedRevertImpersonation(objptr_t<ITracer> tracer = {});
  ~ScopedRevertImpersonation();
  ScopedRevertImpersonation(const ScopedRevertImpersonation&) = delete;
  ScopedRevertImpersonation& operator=(const ScopedRevertImpersonation&) = delete;

 private:
  const objptr_t<ITracer> m_tracer;
  const std::optional<windows::Token> m_user;
};

// The same where no exception may come: a thread that cannot leave its user goes on acting for him.
class RevertToSelfGuard {
 public:
  explicit RevertToSelfGuard(objptr_t<ITracer> tracer = {});
  ~RevertToSelfGuard();
  RevertToSelfGuard(const RevertToSelfGuard&) = delete;
  RevertToSelfGuard& operator=(const RevertToSelfGuard&) = delete;

 private:
  const objptr_t<ITracer> m_tracer;
  std::optional<windows::Token> m_user;
};

}  // namespace qon
