// Whether the user has accepted the end-user licence agreement.
#pragma once

#include "qon/object.h"

namespace bl {

struct IEula : qon::IObject {
  static constexpr qon::InterfaceId iid = 0xDEB27791;
  // "False" when it was accepted already.
  virtual qon::result_t Accept() { return qon::eNotImplemented; }
  virtual qon::result_t AcceptSilently() { return qon::eNotImplemented; }
  virtual qon::result_t IsAccepted(bool& accepted) { return qon::eNotImplemented; }
};

// No as long as nobody can tell: nothing may leave the machine then.
inline bool IsAgreementAccepted(const qon::objptr_t<IEula>& agreement) {
  bool isAccepted = false;
  return agreement && qon::QON_SUCCEEDED(agreement->IsAccepted(isAccepted)) && isAccepted;
}

}  // namespace bl
