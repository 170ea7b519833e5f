// Makes the event log refuse, until the errors are 0:
//
//   machine->Part<fake::EventLogErrors>().report = windows::ERROR_DISK_FULL;
#pragma once

#include <cstdint>

namespace fake {

struct EventLogErrors {
  std::uint32_t open = 0;
  std::uint32_t report = 0;
};

}  // namespace fake
