/*
 * Finds out by a single look whether anybody is working at the machine, keeping nothing between
 * calls. LooksLocked chooses the way by the Windows version: from 6.1 on it searches the sessions
 * for one that is active and unlocked, before that it checks whether the logon screen has the
 * input. The two fail differently: a failed session query ends the look through CheckResult, while
 * a window station that can't be reached counts as not locked.
 */
#include "station_look.h"

#include "platform/qon/system_info.h"
#include "platform/windows/desktop.h"
#include "platform/windows/last_error.h"
#include "qon/exception.h"
#include "qon/system.h"
#include "qon/trace.h"

namespace bl {
namespace {

constexpr const char* kSource = "logic\\station_locked_logic";
// What WTSGetActiveConsoleSessionId returns while no session is attached to the console.
constexpr std::uint32_t kNoSession = 0xFFFFFFFF;

qon::OsVersion RequireOsVersion() {
  qon::OsVersion version;
  qon::CheckResult(qon::GetOsVersion(version), kSource, 143);
  return version;
}

bool IsUnlocked(std::uint32_t flags, qon::ITracer* tracer) {
  const qon::OsVersion version = RequireOsVersion();
  const bool isWindows7 = version.major == 6 && version.minor == 1;
  QON_TRACE(tracer, 500) << "GetSessionState isWin7:" << isWindows7;
  QON_TRACE(tracer, 500) << "GetSessionState current SessionFlags:" << flags;
  // Windows 7 reports the two flags the other way round. With flags 0 a session of 6.1 is unlocked
  // (0 != 1), one of 10.0 is locked (0 != 0 is false).
  return flags != (isWindows7 ? 1 : 0);
}

bool IsSessionActive(std::uint32_t id, qon::ITracer* tracer) {
  windows::SessionInfo info;
  if (!windows::WTSQuerySessionInformation(id, info)) {
    qon::CheckResult(qon::Win32ErrorToResult(windows::GetLastError()), kSource, 177);
  }
  QON_TRACE(tracer, 500) << "GetSessionState current SessionState:" << info.state;
  // The unknown state has to be ruled out before IsUnlocked, which takes every value but the one
  // for "locked" as unlocked.
  return info.state == windows::WTSActive && info.flags != windows::WTS_SESSIONSTATE_UNKNOWN &&
         IsUnlocked(info.flags, tracer);
}

bool IsAnySessionActive(qon::IServiceLocator* locator, qon::ITracer* tracer) {
  const std::uint32_t console = windows::WTSGetActiveConsoleSessionId();
  // A console in use settles the question without the list. A locked one doesn't, since somebody
  // may be working in a remote session.
  if (console != kNoSession && IsSessionActive(console, tracer)) {
    QON_TRACE(tracer, 700) << "Session #" << console << " is 'active'";
    return true;
  }
  std::vector<qon::SessionRecord> sessions;
  const auto systemInfo = qon::GetInterface<qon::ISystemInfo>(locator);
  qon::CheckResult(systemInfo->GetActiveSessions(sessions), kSource, 203);
  for (const qon::SessionRecord& session : sessions) {
    const bool isActive = IsSessionActive(static_cast<std::uint32_t>(session.sessionId), tracer);
    QON_TRACE(tracer, 700) << "Session #" << session.sessionId << " is "
                           << (isActive ? "'active'" : "'inactive'");
    if (isActive) return true;
  }
  QON_TRACE(tracer, 700) << "No active sessions detected";
  return false;
}

// The desktop of the logon screen lets nobody open it.
bool IsWinlogonDesktop(const windows::DesktopObject& desktop, qon::ITracer* tracer) {
  // No handle counts as the logon screen, and so as locked.
  if (!desktop) {
    QON_TRACE(tracer, 300) << "Failed to open WinSta0 desktop (error " << windows::GetLastError()
                           << "), is it Winlogon?";
    return true;
  }
  std::u16string name;
  // If only the name can't be read, the answer is the opposite: not locked.
  if (!windows::GetUserObjectName(desktop, name)) return false;
  QON_TRACE(tracer, 700) << "Active desktop is " << name;
  return name == u"Winlogon";
}

// Before Windows 7 sessions don't tell whether they are locked. The product's service has a window
// station of its own and must visit the user's.
bool IsWinlogonActive(qon::ITracer* tracer) {
  // Remembered in order to return to it below.
  const windows::DesktopObject own = windows::GetProcessWindowStation();
  if (!own) {
    QON_TRACE(tracer, 300) << "Failed to get current window station: " << windows::GetLastError();
    return false;
  }
  const windows::DesktopObject users = windows::OpenWindowStation(u"WinSta0");
  if (!users) {
    QON_TRACE(tracer, 300) << "Failed to open WinSta0: " << windows::GetLastError();
    return false;
  }
  // Applies to the whole process, not just to this thread, until the station is set back.
  if (!windows::SetProcessWindowStation(users)) {
    QON_TRACE(tracer, 300) << "Failed to change window station to WinSta0: "
                           << windows::GetLastError();
    return false;
  }
  // Has to come after the switch, because the input desktop is opened in the window station the
  // process currently has.
  const bool isActive = IsWinlogonDesktop(windows::OpenInputDesktop(), tracer);
  windows::SetProcessWindowStation(own);
  QON_TRACE(tracer, 700) << "Winlogon desktop is " << (isActive ? "active" : "not active");
  return isActive;
}

}  // namespace

// False for 5.1 and 6.0, true for 6.1 and 10.0. StationLocked also asks this to decide whether a
// look after a lock or logoff can tell it more than the event did.
bool DoSessionsTellTheirState() {
  const qon::OsVersion version = RequireOsVersion();
  return version.major > 6 || (version.major == 6 && version.minor != 0);
}

bool LooksLocked(qon::IServiceLocator* locator, qon::ITracer* tracer) {
  if (DoSessionsTellTheirState()) {
    QON_TRACE(tracer, 700) << "Determining session state; trying API for Win7 and newer";
    return !IsAnySessionActive(locator, tracer);
  }
  QON_TRACE(tracer, 700) << "Determining session state; using general algorithm";
  return IsWinlogonActive(tracer);
}

}  // namespace bl
