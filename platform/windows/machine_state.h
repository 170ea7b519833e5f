// What tests set and the stand-ins for Windows calls answer from.
#pragma once

#include <any>
#include <map>
#include <memory>
#include <mutex>
#include <typeindex>

#include "platform/testing/call_log.h"
#include "platform/windows/calendar.h"
#include "platform/windows/machine.h"
#include "platform/windows/text_case.h"

namespace windows {

struct Account {
  std::u16string domain;
  std::u16string name;
};

struct MachineState {
  MachineState();

  std::uint64_t number;
  OsVersion version;
  // The errors with which calls fail; 0 while they work.
  std::uint32_t versionError = 0;
  std::uint32_t impersonationError = 0;  // of a user; the anonymous one always works
  bool is64Bit = false;

  // A name of the time zone database; the machine's own zone while it is empty. Rules that are set
  // hold for every year, and `timeZoneNow` goes with them.
  std::string timeZone;
  std::optional<TimeZoneInformation> timeZoneRules;
  TimeZoneId timeZoneNow = TIME_ZONE_ID_STANDARD;
  std::uint32_t timeZoneError = 0;

  // Folders that are elsewhere than usual, or missing (empty), by their CSIDL.
  std::map<std::uint32_t, std::u16string> folders;
  std::u16string tempFolder = u"C:\\Windows\\Temp\\";

  std::vector<Session> sessions;  // one user at the console
  std::uint32_t consoleSession = 1;
  std::vector<Process> processes;  // the first is this one, a service
  std::map<Sid, Account> accounts;

  // Libraries that are made up of functions, by the name of their file, and the resources that
  // modules carry, by name and type.
  std::map<std::u16string, std::map<std::string, void*>, LessNoCase> libraries;
  std::map<std::pair<std::string, std::string>, std::vector<std::uint8_t>> resources;

  // The errors with which files and keys, and all below them, refuse whatever is asked:
  // {u"C:\\Reports", ERROR_DISK_FULL}, {u"HKEY_LOCAL_MACHINE\\SYSTEM", ERROR_ACCESS_DENIED}.
  std::map<std::u16string, std::uint32_t> fileErrors;
  std::map<std::u16string, std::uint32_t> registryErrors;

  std::optional<bool> debuggerPresent;  // the truth while nothing is set
  std::uint32_t globalFlags = 0;

  // Records what the module did to the machine, while a test listens.
  std::shared_ptr<fake::CallLog> calls;

  // What only a few ask for stands in a struct of its own, as a healthy machine has it, in a header
  // under platform/testing/ (event_log.h is one). Each machine starts with a new one.
  template <class State>
  State& Part() {
    std::any& part = parts[typeid(State)];
    return part.has_value() ? std::any_cast<State&>(part) : part.emplace<State>();
  }
  std::map<std::type_index, std::any> parts;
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

// Empty the registry and the event log when they live in memory.
void ForgetRegistry();
void ForgetEvents();

// The error that a list such as `fileErrors` has for a path; 0 for none.
std::uint32_t FindRefusal(const std::map<std::u16string, std::uint32_t>& errors,
                          std::u16string_view path);

void RecordCall(std::string_view call, std::u16string_view subject = {});

}  // namespace windows
