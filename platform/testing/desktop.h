// What the session and desktop calls of the machine fail with, until a test takes it back:
//
//   machine->Part<fake::Desktop>().errors["OpenInputDesktop"] = windows::ERROR_ACCESS_DENIED;
#pragma once

#include <cstdint>
#include <map>
#include <string>

namespace fake {

struct Desktop {
  std::map<std::string, std::uint32_t> errors;
  std::u16string station = u"Service-0x0-3e7$";  // of this process
  bool areSessionFlagsKnown = true;
};

}  // namespace fake
