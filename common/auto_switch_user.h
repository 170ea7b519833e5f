// Lets a thread of the service act for the user who owns a process:
//
//   AutoSwitchUser asUser(processId);
//   … what belongs to the user …
#pragma once

#include <cstdint>

#include "platform/windows/security.h"

namespace bl {

class AutoSwitchUser {
 public:
  static constexpr std::uint32_t kNobody = 0xFFFFFFFF;  // the thread stays who it is

  // Throws when there is no such process, or when the thread cannot act for its user.
  explicit AutoSwitchUser(std::uint32_t processId);
  explicit AutoSwitchUser(const windows::Token& user);
  // The thread acts as the service again.
  ~AutoSwitchUser();
  AutoSwitchUser(const AutoSwitchUser&) = delete;
  AutoSwitchUser& operator=(const AutoSwitchUser&) = delete;
};

}  // namespace bl
