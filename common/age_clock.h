// The "now" by which age limits go. A clock that is years ahead, by a mistake or by the will of
// malware, would make everything too old at once. So a clock is believed when it is a week at most
// after the time when it was last believed, and a day more for each hour that the product has run
// since. Until then this time is as near to it as that allows.
//
//   AgeClock ages(GetPersistentValue<std::uint64_t>(m_reached));  // as the last run has left it
//   …
//   const bool isTooOld = copy.time < ages.DaysAgo(30);
//   SetPersistentValue(m_reached, ages.Reached());  // or a restart would trust the clock again
//
// A machine that was off for months is behind for some days of use: whoever only wants to know
// whether the clock can be trusted has to allow for that. Any thread may ask.
#pragma once

#include <cstdint>
#include <mutex>

#include "qon/datetime.h"

namespace bl {

class AgeClock {
 public:
  // Where nothing was kept, the machine's clock is right.
  explicit AgeClock(qon::FileTime reached = 0);

  qon::FileTime Now();
  // Nothing is too old while the machine's clock is behind: it may have been further behind before.
  qon::FileTime DaysAgo(std::uint32_t days);
  // What is to be kept for the next run. It goes back by a day for each hour at most: some machines
  // start each day in the year 2000, until their clock is set.
  qon::FileTime Reached();

 private:
  std::mutex m_lock;
  qon::FileTime m_known;  // when the clock was last believed
  std::uint64_t m_tick;   // of the same moment
};

}  // namespace bl
