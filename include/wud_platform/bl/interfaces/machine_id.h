// The id by which the product knows this machine, a GUID. It is checked once in the background,
// from the first question on.
#pragma once

#include <array>
#include <string>

#include "qon/object.h"

namespace bl {

struct IMachineIdService : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x74371600;
  // Gives what is known, whatever it answers: "false" while the id is being checked, a failure
  // while there is none. The text may have braces. A synchronous call makes the check itself.
  virtual qon::result_t GetMachineId(std::u16string& id, bool synchronous = false) {
    return qon::eNotImplemented;
  }
};

struct IMachineGuidProvider : qon::IObject {
  static constexpr qon::InterfaceId iid = 0xE619EE58;
  // In the order of the text.
  virtual qon::result_t GetMachineGuid(std::array<std::uint8_t, 16>& id) {
    return qon::eNotImplemented;
  }
};

}  // namespace bl
