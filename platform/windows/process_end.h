// The end of this process from inside.
#pragma once

#include <cstdint>
#include <functional>

namespace windows {

// At once: nothing is cleaned up.
void TerminateCurrentProcess(std::uint32_t exitCode);

// Tells whoever watches the process of an exception, after which it goes on.
void RaiseException(std::uint32_t code);
// Ends the process with a dump in which the marker can be found.
void CrashWithMarker(std::uint32_t marker);

// A part of the machine's state, for tests that have to survive it.
struct ProcessEnd {
  std::function<void(std::uint32_t exitCode)> instead;
};

}  // namespace windows
