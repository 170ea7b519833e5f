// The first settings of the keyboards that guard what is typed.
#pragma once

#include "qon/object.h"

namespace bl {

// The host's service that has their settings, and the persistent value that says that these are not
// to be replaced by the first ones any more.
inline constexpr const char16_t* kKeyboardService = u"plugins.virtual_keyboard_facade";
inline constexpr const char* kAreKeyboardsSet = "VkSkDefault";

struct IVirtualAndSecuredKeyboard : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x2F22CBC8;
  virtual qon::result_t SetDefaults(bool virtualKeyboard, bool securedKeyboard) {
    return qon::eNotImplemented;
  }
  // What is refused is tried again.
  virtual qon::result_t ResetKeyboardSettings() { return qon::eNotImplemented; }
};

}  // namespace bl
