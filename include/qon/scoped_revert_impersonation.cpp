#include "qon/scoped_revert_impersonation.h"

#include "platform/windows/last_error.h"
#include "qon/exception.h"
#include "qon/trace.h"

namespace qon {
namespace {

constexpr const char* kSource = "include\\qon/system/security/scoped_revert_impersonation";

std::optional<windows::Token> OpenUserToken() {
  auto token = windows::OpenThreadToken();
  if (!token && windows::GetLastError() != windows::ERROR_NO_TOKEN) {
    throw SystemException(kSource, 31, u"");
  }
  return token;
}

}  // namespace

void ImpersonateAgain(const windows::Token& user, ITracer* tracer) {
  if (windows::ImpersonateLoggedOnUser(user)) return;
  const result_t error = Win32ErrorToResult(windows::GetLastError());
  const bool hasNoRights = windows::ImpersonateAnonymousToken();
  QON_TRACE(tracer, 300) << "Cannot act for the user again, err = " << Hex(error)
                         << (hasNoRights ? "" : "; the thread keeps the service's rights");
}

ScopedRevertImpersonation::ScopedRevertImpersonation(objptr_t<ITracer> tracer)
    : m_tracer(std::move(tracer)), m_user(OpenUserToken()) {
  if (m_user && !windows::RevertToSelf()) {
    throw CheckResultFailedException(kSource, 27, Win32ErrorToResult(windows::GetLastError()));
  }
}

ScopedRevertImpersonation::~ScopedRevertImpersonation() {
  if (m_user) ImpersonateAgain(*m_user, m_tracer.Get());
}

RevertToSelfGuard::RevertToSelfGuard(objptr_t<ITracer> tracer)
    : m_tracer(std::move(tracer)), m_user(windows::OpenThreadToken()) {
  if (m_user && !windows::RevertToSelf()) m_user.reset();
}

RevertToSelfGuard::~RevertToSelfGuard() {
  if (m_user) ImpersonateAgain(*m_user, m_tracer.Get());
}

}  // namespace qon
