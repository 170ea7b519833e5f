// The first settings of the keyboards that guard what is typed.
#pragma once

#include "qon/object.h"

namespace bl {

struct IVirtualAndSecuredKeyboard : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x2F22CBC8;
  virtual qon::result_t SetDefaults(bool virtualKeyboard, bool securedKeyboard) {
    return qon::eNotImplemented;
  }
  virtual qon::result_t ResetKeyboardSettings() { return qon::eNotImplemented; }
};

}  // namespace bl
