// The "now" by which age limits go. A clock that is years ahead, by a mistake or by the will of
// malware, would make everything too old at once. So a clock is believed when it is a week at most
// after the time when it was last believed, and a day more for each hour that the product has run
// since. Until then this time is as near to it as that allows.
//
// Databases that were fetched in this run know better, as their maker has signed their date: it
// replaces what was believed before, and a clock is never believed further ahead of it than that.
//
//   AgeClock ages(m_reached.Get());  // as the last run has left it
//   …
//   const bool isTooOld = copy.time < ages.DaysAgo(30);
//   m_reached.Set(ages.Reached());  // or a restart would trust the clock again
//
// Without them, a machine that was off for months is behind for some days of use: whoever only
// wants to know whether the clock can be trusted has to allow for that. Any thread may ask.
#pragma once

#include <cstdint>
#include <mutex>

#include "qon/datetime.h"

namespace bl {

// Whether the machine's clock shows a time before the product was made. Where the battery is empty,
// each start does, also the first one, until the network sets it.
bool IsClockLost();

class AgeClock {
 public:
  // Where nothing was kept, the machine's clock is right.
  explicit AgeClock(qon::FileTime reached = 0);

  // The date of the databases that were fetched now, for all clocks; 0 when the product ends.
  static void SetFreshDate(qon::FileTime date);

  qon::FileTime Now();
  // Nothing is too old while the machine's clock is behind: it may have been further behind before.
  qon::FileTime DaysAgo(std::uint32_t days);
  // What is to be kept for the next run. It goes back by a day for each hour at most: some machines
  // start each day in the year 2000, until their clock is set.
  qon::FileTime Reached();

 private:
  struct Moment {
    qon::FileTime time;
    std::uint64_t tick;
  };

  inline static std::mutex s_lock;  // guards the members below
  inline static Moment s_fresh;     // without a time where nothing was fetched
  Moment m_known;                   // when the clock was last believed
};

}  // namespace bl
