// What tests set and the stand-ins for Windows calls answer from.
#pragma once

#include <map>
#include <mutex>

#include "platform/testing/call_log.h"
#include "platform/windows/machine.h"

namespace windows {

struct Account {
  std::u16string domain;
  std::u16string name;
};

struct MachineState {
  MachineState();

  OsVersion version;
  // What GetVersionEx fails with, and what opening the event log fails with; 0 while they work.
  std::uint32_t versionError = 0;
  std::uint32_t eventLogError = 0;
  bool is64Bit = false;

  std::vector<Session> sessions;  // one user at the console
  std::uint32_t consoleSession = 1;
  std::vector<Process> processes;  // the first is this one, a service
  std::map<Sid, Account> accounts;
  std::map<std::u16string, AccessList> accessLists;  // by the full path in upper case

  // The errors with which keys, and those below them, refuse to be opened:
  // {u"HKEY_LOCAL_MACHINE\\SYSTEM", ERROR_ACCESS_DENIED}.
  std::map<std::u16string, std::uint32_t> registryErrors;

  std::optional<bool> debuggerPresent;  // the truth while nothing is set
  std::uint32_t globalFlags = 0;

  // Records what the module did to the machine, while a test listens.
  std::shared_ptr<fake::CallLog> calls;
};

// The one state, locked for as long as the pointer lives.
class LockedMachine {
 public:
  LockedMachine();
  MachineState* operator->() const { return m_state; }
  MachineState& operator*() const { return *m_state; }

 private:
  std::unique_lock<std::recursive_mutex> m_lock;
  MachineState* m_state;
};

// Empties a registry that lives in memory.
void ForgetRegistry();

void RecordCall(std::string_view call, std::u16string_view subject = {});

}  // namespace windows
