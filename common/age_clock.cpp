#include "common/age_clock.h"

#include <algorithm>

#include "platform/windows/clock.h"
#include "qon/datetime.h"

namespace bl {

AgeClock::AgeClock(qon::FileTime reached)
    : m_reached(reached ? reached : qon::GetCurrentUtcTime()), m_tick(windows::GetTickCount64()) {}

qon::FileTime AgeClock::Now() { return std::min(Reached(), qon::GetCurrentUtcTime()); }

qon::FileTime AgeClock::DaysAgo(std::uint32_t days) {
  using qon::in_file_time::kDay;
  const qon::FileTime reached = Reached(), clock = qon::GetCurrentUtcTime();
  if (clock + kDay < reached) return 0;
  const qon::FileTime now = std::min(reached, clock);
  return days <= now / kDay ? now - days * kDay : 0;
}

qon::FileTime AgeClock::Reached() {
  using qon::in_file_time::kMillisecond;
  constexpr qon::FileTime kSpeed = 24;
  std::scoped_lock lock(m_lock);
  const std::uint64_t tick = windows::GetTickCount64();
  const qon::FileTime step = (tick - std::exchange(m_tick, tick)) * kMillisecond * kSpeed;
  m_reached =
      std::clamp(qon::GetCurrentUtcTime(), m_reached - std::min(step, m_reached), m_reached + step);
  return m_reached;
}

}  // namespace bl
