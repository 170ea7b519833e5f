// Makes the calling thread act for a user, until it reverts to itself.
#pragma once

#include <string>

#include "platform/tessel/root.h"

namespace tessel {

struct IImpersonation : Object {
  static constexpr std::uint32_t kClassId = 99;
  // A number other than 0, set before Init: the user at the console is taken.
  static constexpr PropertyId kConsoleUser = 0x30402001;

  virtual result_t Impersonate(const std::u16string& user, const std::u16string& password) {
    return qon::eNotImplemented;
  }
};

}  // namespace tessel
