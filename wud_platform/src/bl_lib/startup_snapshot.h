// What a memory dump of the product tells about its start: when it was, on which thread, and who
// called for it. Nothing in the module reads it.
#pragma once

#include <cstdint>

namespace bl {

struct StartupSnapshot {
  std::uint32_t time;  // in seconds since 1970
  std::uint32_t threadId;
  void* stack[40];  // return addresses, the innermost first
};
extern StartupSnapshot g_startupSnapshot;

void SaveStartupSnapshot();

}  // namespace bl
