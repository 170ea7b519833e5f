// The Windows machine under a test's control. It starts as a healthy one, with this process as a
// service and one user at the console, and goes back to that at the end.
//
//   fake::Machine machine;
//   machine->version = {.major = 6, .minor = 1, .build = 7601};
//   machine->processes.push_back({.id = 88, .imagePath = u"C:\\a.exe", .user = user});
//   ...
//   EXPECT_THAT(machine.calls->Take(), ElementsAre("LoadLibrary C:\\a.dll", ...));
#pragma once

#include "platform/windows/machine_state.h"

namespace fake {

class Machine {
 public:
  // With a log that is given, the machine's calls stand among those of others.
  explicit Machine(std::shared_ptr<CallLog> log = std::make_shared<CallLog>()) : calls(log) {
    Reset(log);
  }
  ~Machine() { Reset(nullptr); }
  Machine(const Machine&) = delete;

  // Locked until the end of the statement.
  windows::LockedMachine operator->() const { return {}; }

  const std::shared_ptr<CallLog> calls;

 private:
  static void Reset(std::shared_ptr<CallLog> log) {
    windows::LockedMachine state;
    *state = {};
    state->calls = std::move(log);
    windows::ForgetRegistry();
    windows::ForgetEvents();
  }
};

}  // namespace fake
