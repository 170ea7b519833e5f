// Knows whether the user may be disturbed now. Not every product has it.
#pragma once

#include <cstdint>

#include "qon/object.h"
#include "qon/record.h"

namespace product {

using qon::result_t;

struct IUserNotification : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x19AAB9F6;
  // The question is the one that the user would be asked. 1 and 2 stand for yes.
  virtual result_t MayDisturb(std::uint32_t& answer, std::uint32_t flags, qon::RecordRef question) {
    return qon::eNotImplemented;
  }
};

}  // namespace product
