// The machine that the module believes to run on: the version of Windows, its users, their sessions
// and its processes. Tests set them up (platform/testing/machine.h).
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "platform/windows/security.h"

namespace windows {

struct OsVersion {
  std::uint32_t major = 10;
  std::uint32_t minor = 0;
  std::uint32_t build = 10586;
  std::uint16_t servicePackMajor = 0;
  std::uint16_t servicePackMinor = 0;
  std::uint16_t suiteMask = 0;
  std::uint8_t productType = 1;  // 1 workstation, 2 domain controller, 3 server
};

bool GetVersionEx(OsVersion& version);
// The module is a 32-bit library: on a 64-bit machine it has the 32-bit view of the registry.
bool Is64BitMachine();
// True for the 32-bit processes of a 64-bit machine. Exported by "kernel32.dll".
bool IsWow64Process(std::uint32_t processId, bool& isWow64);
// Another one for every machine that a test sets up: what was remembered of the last is void.
std::uint64_t GetMachineNumber();

enum SessionState : std::uint32_t { WTSActive = 0, WTSConnected = 1, WTSDisconnected = 4 };

struct Session {
  std::uint32_t id = 0;
  SessionState state = WTSActive;
  bool locked = false;
  Sid user;
  std::uint64_t logonTime = 0;
};

std::vector<Session> GetSessions();
std::optional<Session> FindSession(std::uint32_t id);
// All ones while nobody is at the console.
std::uint32_t WTSGetActiveConsoleSessionId();

struct Process {
  std::uint32_t id = 0;
  std::uint32_t parentId = 0;
  std::uint64_t uniqueId = 0;       // never given again; the application control's
  std::uint32_t applicationId = 0;  // the application control's, too
  std::u16string imagePath;
  std::u16string description;  // these two stand in the image
  std::u16string productName;
  std::uint32_t sessionId = 0;
  Sid user;
  bool is64Bit = false;
  bool terminated = false;
  bool sandboxed = false;
};

std::vector<Process> GetProcesses();
std::optional<Process> FindProcess(std::uint32_t id);
std::uint32_t GetCurrentProcessId();
// Fails for a process that is not there or has ended.
bool ProcessIdToSessionId(std::uint32_t processId, std::uint32_t& sessionId);

bool IsDebuggerPresent();
// The global flags of the process; 0x100 is the application verifier's.
std::uint32_t GetGlobalFlags();

}  // namespace windows
