// The one clock of the process: time stamps, ticks, timers and schedules all read it. Tests stop it
// and move it by hand (platform/testing/clock.h).
#pragma once

#include <cstdint>
#include <functional>

namespace windows {

// 100-nanosecond units since 1601-01-01 00:00 UTC.
std::uint64_t GetSystemTimeAsFileTime();
// Milliseconds that only grow.
std::uint64_t GetTickCount64();

// Whoever runs things at given ticks takes part in a moved clock: `next` answers the earliest tick
// at which something is due (all ones for never), `run` does what is due at the present tick and
// returns when it is done.
struct ClockUser {
  std::function<std::uint64_t()> next;
  std::function<void()> run;
};
int AddClockUser(ClockUser user);
void RemoveClockUser(int id);
// While the clock is stopped nothing may run by real time: users wait for `run`.
bool IsClockStopped();

}  // namespace windows
