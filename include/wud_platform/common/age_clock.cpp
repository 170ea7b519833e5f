#include "wud_platform/common/age_clock.h"

#include <algorithm>

#include "platform/windows/clock.h"

namespace bl {

AgeClock::AgeClock(qon::FileTime reached)
    : m_reached(reached ? reached : qon::GetCurrentUtcTime()), m_tick(windows::GetTickCount64()) {}

qon::FileTime AgeClock::Now() { return std::min(Reached(), qon::GetCurrentUtcTime()); }

qon::FileTime AgeClock::DaysAgo(std::uint32_t days) {
  constexpr qon::FileTime kDay = 864'000'000'000;
  const qon::FileTime now = Now();
  return now - std::min(now, days * kDay);
}

qon::FileTime AgeClock::Reached() {
  constexpr qon::FileTime kMillisecond = 10'000, kSpeed = 24;
  std::scoped_lock lock(m_lock);
  const std::uint64_t tick = windows::GetTickCount64();
  const qon::FileTime step = (tick - std::exchange(m_tick, tick)) * kMillisecond * kSpeed;
  m_reached =
      std::clamp(qon::GetCurrentUtcTime(), m_reached - std::min(step, m_reached), m_reached + step);
  return m_reached;
}

}  // namespace bl
