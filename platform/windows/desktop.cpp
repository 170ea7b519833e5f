/*
 * Answers questions about sessions, window stations and desktops from the state of the simulated
 * machine. Each public call first asks IsRefused, under the name of the system call, whether it is
 * to fail with a prescribed error. The station set by SetProcessWindowStation is the one that
 * GetProcessWindowStation later returns, while the input desktop follows from whether the
 * process's own session is locked.
 */
#include "platform/windows/desktop.h"

#include "platform/testing/desktop.h"
#include "platform/windows/last_error.h"
#include "platform/windows/machine_state.h"

namespace windows {
namespace {

bool IsRefused(const char* call) {
  const auto& errors = LockedMachine()->Part<fake::Desktop>().errors;
  const auto found = errors.find(call);
  // An entry with error 0 counts as no refusal.
  if (found == errors.end() || !found->second) return false;
  SetLastError(found->second);
  return true;
}

}  // namespace

bool WTSQuerySessionInformation(std::uint32_t sessionId, SessionInfo& info) {
  if (IsRefused("WTSQuerySessionInformation")) return false;
  const auto session = FindSession(sessionId);
  if (!session) return false;
  LockedMachine machine;
  const auto [major, minor] = std::pair(machine->version.major, machine->version.minor);
  if (std::pair(major, minor) < std::pair(6u, 1u)) return Fail(ERROR_NOT_SUPPORTED);
  const bool isWindows7 = major == 6 && minor == 1;
  info.state = session->state;
  // The comparison yields the flag of the version: a locked session gives 1 on 6.1 (true == true)
  // and 0 on 10.0 (true == false).
  info.flags = machine->Part<fake::Desktop>().areSessionFlagsKnown ? session->locked == isWindows7
                                                                   : WTS_SESSIONSTATE_UNKNOWN;
  return true;
}

DesktopObject GetProcessWindowStation() {
  if (IsRefused("GetProcessWindowStation")) return std::nullopt;
  return LockedMachine()->Part<fake::Desktop>().station;
}

DesktopObject OpenWindowStation(std::u16string_view name) {
  if (IsRefused("OpenWindowStation")) return std::nullopt;
  return std::u16string(name);
}

bool SetProcessWindowStation(const DesktopObject& station) {
  if (IsRefused("SetProcessWindowStation")) return false;
  if (!station) return Fail(ERROR_INVALID_HANDLE);
  LockedMachine()->Part<fake::Desktop>().station = *station;
  return true;
}

DesktopObject OpenInputDesktop() {
  if (IsRefused("OpenInputDesktop")) return std::nullopt;
  std::uint32_t own = 0;
  ProcessIdToSessionId(GetCurrentProcessId(), own);
  const auto session = FindSession(own);
  return session && session->locked ? u"Winlogon" : u"Default";
}

bool GetUserObjectName(const DesktopObject& object, std::u16string& name) {
  if (IsRefused("GetUserObjectInformation")) return false;
  // An empty object plays the part of an invalid handle.
  if (!object) return Fail(ERROR_INVALID_HANDLE);
  name = *object;
  return true;
}

}  // namespace windows
