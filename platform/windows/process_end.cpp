#include "platform/windows/process_end.h"

#include <unistd.h>

#include "platform/windows/machine_state.h"

namespace windows {

void TerminateCurrentProcess(std::uint32_t exitCode) {
  const auto instead = LockedMachine()->Part<ProcessEnd>().instead;
  if (!instead) ::_exit(static_cast<int>(exitCode));
  instead(exitCode);
}

}  // namespace windows
