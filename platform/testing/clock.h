// Lets a test hold the process's clock and move it. What becomes due on the way runs in the calling
// thread, in its order, before Advance returns.
#pragma once

#include <cstdint>

namespace fake {

class StoppedClock {
 public:
  // 2015-03-07 09:05:02 UTC
  static constexpr std::uint64_t kDefaultTime = 130701927020000000;

  explicit StoppedClock(std::uint64_t fileTime = kDefaultTime);
  // On a machine that runs for so many milliseconds.
  StoppedClock(std::uint64_t fileTime, std::uint64_t uptime);
  ~StoppedClock();
  StoppedClock(const StoppedClock&) = delete;

  void Advance(std::uint64_t milliseconds);
  // Sets the time of day, as a user does: the ticks do not change.
  void SetTime(std::uint64_t fileTime);
};

}  // namespace fake
