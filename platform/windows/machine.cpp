#include "platform/windows/machine.h"

#include <unistd.h>

#include <fstream>

#include "platform/windows/folders.h"
#include "platform/windows/fs_redirection.h"
#include "platform/windows/last_error.h"
#include "platform/windows/machine_state.h"
#include "qon/utf.h"

namespace windows {
namespace {

constexpr std::uint32_t kSystemProcess = 4, kServiceManager = 500;

bool IsTraced() {
  std::ifstream status("/proc/self/status");
  for (std::string line; std::getline(status, line);) {
    if (line.starts_with("TracerPid:")) return std::atoi(line.c_str() + 10) != 0;
  }
  return false;
}

}  // namespace

MachineState::MachineState() {
  static std::atomic<std::uint64_t> last{0};
  number = ++last;
  const auto sid = [](std::u16string_view text) { return *ConvertStringSidToSid(text); };
  const Sid system = sid(kLocalSystem), user = sid(u"S-1-5-21-1-2-3-1001");
  accounts = {{system, {u"NT AUTHORITY", u"SYSTEM"}},
              {sid(u"S-1-5-19"), {u"NT AUTHORITY", u"LOCAL SERVICE"}},
              {sid(u"S-1-5-20"), {u"NT AUTHORITY", u"NETWORK SERVICE"}},
              {sid(kInteractive), {u"NT AUTHORITY", u"INTERACTIVE"}},
              {sid(kEveryone), {u"", u"Everyone"}},
              {user, {u"HOME", u"User"}}};
  sessions = {{.id = 1, .user = user}};
  processes = {
      {.id = GetCurrentProcessId(),
       .parentId = kServiceManager,
       .imagePath = u"C:\\Program Files\\Morvath Lab\\OXR16.0.1\\oxr.exe",
       .user = system},
      {.id = kServiceManager,
       .parentId = kSystemProcess,
       .imagePath = u"C:\\Windows\\System32\\services.exe",
       .user = system},
      {.id = kSystemProcess, .imagePath = u"System", .user = system},
  };
  libraries[u"shfolder.dll"] = {{"SHGetFolderPathW", reinterpret_cast<void*>(&SHGetFolderPath)}};
  libraries[u"kernel32.dll"] = {
      {"IsWow64Process", reinterpret_cast<void*>(&IsWow64Process)},
      {"Wow64DisableWow64FsRedirection", reinterpret_cast<void*>(&Wow64DisableWow64FsRedirection)},
      {"Wow64RevertWow64FsRedirection", reinterpret_cast<void*>(&Wow64RevertWow64FsRedirection)},
      {"GetTimeZoneInformationForYear", reinterpret_cast<void*>(&GetTimeZoneInformationForYear)},
  };
}

LockedMachine::LockedMachine() {
  static auto* lock = new std::recursive_mutex;
  m_lock = std::unique_lock(*lock);
  static auto* state = new MachineState;
  m_state = state;
}

void RecordCall(std::string_view call, std::u16string_view subject) {
  LockedMachine state;
  if (!state->calls) return;
  std::string line(call);
  if (!subject.empty()) line += " " + qon::ToUtf8(subject);
  state->calls->Add(std::move(line));
}

std::uint32_t FindRefusal(const std::map<std::u16string, std::uint32_t>& errors,
                          std::u16string_view path) {
  for (const auto& [refused, error] : errors) {
    const std::u16string_view start = path.substr(0, refused.size());
    const std::u16string_view rest = path.substr(start.size());
    if (EqualNoCase(start, refused) && (rest.empty() || rest[0] == u'\\')) return error;
  }
  return ERROR_SUCCESS;
}

bool GetVersionEx(OsVersion& version) {
  LockedMachine state;
  if (state->versionError) return Fail(state->versionError);
  version = state->version;
  return true;
}

bool Is64BitMachine() { return LockedMachine()->is64Bit; }

bool IsWow64Process(std::uint32_t processId, bool& isWow64) {
  const auto process = FindProcess(processId);
  if (!process) return false;
  isWow64 = Is64BitMachine() && !process->is64Bit;
  return true;
}

std::uint64_t GetMachineNumber() { return LockedMachine()->number; }

std::vector<Session> GetSessions() { return LockedMachine()->sessions; }

std::optional<Session> FindSession(std::uint32_t id) {
  LockedMachine state;
  for (const Session& session : state->sessions) {
    if (session.id == id) return session;
  }
  return Fail(ERROR_FILE_NOT_FOUND, std::nullopt);
}

std::uint32_t WTSGetActiveConsoleSessionId() { return LockedMachine()->consoleSession; }

std::vector<Process> GetProcesses() { return LockedMachine()->processes; }

std::optional<Process> FindProcess(std::uint32_t id) {
  LockedMachine state;
  for (const Process& process : state->processes) {
    if (process.id == id) return process;
  }
  return Fail(ERROR_INVALID_PARAMETER, std::nullopt);
}

std::uint32_t GetCurrentProcessId() { return getpid(); }

bool ProcessIdToSessionId(std::uint32_t processId, std::uint32_t& sessionId) {
  const auto process = FindProcess(processId);
  if (!process || process->terminated) return Fail(ERROR_INVALID_PARAMETER);
  sessionId = process->sessionId;
  return true;
}

bool IsDebuggerPresent() {
  const std::optional<bool> set = LockedMachine()->debuggerPresent;
  return set ? *set : IsTraced();
}

std::uint32_t GetGlobalFlags() { return LockedMachine()->globalFlags; }

}  // namespace windows
