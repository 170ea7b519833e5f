// Who sits at the machine: the state of users' sessions, and the desktop that takes the input.
// Window stations and desktops go by their names here. Tests set the rest
// (platform/testing/desktop.h).
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "platform/windows/machine.h"

namespace windows {

struct SessionInfo {
  SessionState state = WTSActive;
  // 0 and 1 tell whether the session is locked: 0 means that it is, except on Windows 7.
  std::uint32_t flags = 0;
};
inline constexpr std::uint32_t WTS_SESSIONSTATE_UNKNOWN = 0xFFFFFFFF;

// Fails before Windows 7.
bool WTSQuerySessionInformation(std::uint32_t sessionId, SessionInfo& info);

using DesktopObject = std::optional<std::u16string>;
DesktopObject GetProcessWindowStation();
DesktopObject OpenWindowStation(std::u16string_view name);
bool SetProcessWindowStation(const DesktopObject& station);
// Of the process's own session. From Windows Vista on no user works in that of a service.
DesktopObject OpenInputDesktop();
bool GetUserObjectName(const DesktopObject& object, std::u16string& name);

}  // namespace windows
