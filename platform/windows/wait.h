// What a thread can wait for: an event, a process, a thread.
#pragma once

#include <cstdint>

namespace windows {

enum class WaitResult : std::uint32_t {
  kSignalled = 0,
  kAbandoned = 128,
  kTimeout = 258,
  kFailed = 0xFFFFFFFF,  // the last error says why
};

struct Waitable {
  static constexpr std::uint32_t kForever = 0xFFFFFFFF;
  virtual WaitResult Wait(std::uint32_t milliseconds) = 0;

 protected:
  ~Waitable() = default;
};

}  // namespace windows
