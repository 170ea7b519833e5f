// The settings of the service "plugins.virtual_keyboard_facade": which keyboards guard what is
// typed.
#pragma once

#include <vector>

#include "qon/record.h"

namespace product {

struct KeyboardSettings {
  static constexpr qon::SerialId serid = 0x5B1D7A01;
  bool isVirtualKeyboardOn = false;
  bool isSecuredKeyboardOn = false;
  QON_FIELDS(KeyboardSettings, isVirtualKeyboardOn, isSecuredKeyboardOn)
};

struct KeyboardFacadeSettings {
  static constexpr qon::SerialId serid = 0x5B1D7A02;
  std::vector<KeyboardSettings> keyboards;
  QON_FIELDS(KeyboardFacadeSettings, keyboards)
};

}  // namespace product
