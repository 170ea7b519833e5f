/*
 * Ends the process, or calls the function that the machine's state holds instead; RaiseException
 * only records the call and returns.
 */
#include "platform/windows/process_end.h"

#include <unistd.h>

#include <cstdio>
#include <cstdlib>

#include "platform/windows/machine_state.h"

namespace windows {

void TerminateCurrentProcess(std::uint32_t exitCode) {
  // A copy, so the machine is no longer locked when the function runs.
  const auto instead = LockedMachine()->Part<ProcessEnd>().instead;
  if (!instead) ::_exit(static_cast<int>(exitCode));
  instead(exitCode);
}

static std::string TextOf(std::uint32_t code) {
  // "0x", eight digits and the closing zero.
  char text[11];
  std::snprintf(text, sizeof text, "0x%08X", code);
  return text;
}

void RaiseException(std::uint32_t code) { RecordCall("RaiseException " + TextOf(code)); }

void CrashWithMarker(std::uint32_t marker) {
  if (const auto instead = LockedMachine()->Part<ProcessEnd>().instead) return instead(marker);
  // Being volatile and marked as used, the variable is not optimized away.
  [[gnu::used]] static volatile std::uint32_t markerInDump;
  markerInDump = marker;
  std::fprintf(stderr, "crash marker %s\n", TextOf(marker).c_str());
  std::abort();
}

}  // namespace windows
