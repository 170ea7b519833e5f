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

}  // namespace bl
