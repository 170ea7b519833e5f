// The end of this process from inside.
#pragma once

#include <cstdint>
#include <functional>

namespace windows {

// At once: nothing is cleaned up.
void TerminateCurrentProcess(std::uint32_t exitCode);

// A part of the machine's state, for tests that have to survive it.
struct ProcessEnd {
  std::function<void(std::uint32_t exitCode)> instead;
};

}  // namespace windows
