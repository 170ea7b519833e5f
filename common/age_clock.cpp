#include "common/age_clock.h"

#include <algorithm>

#include "platform/windows/clock.h"
#include "qon/datetime.h"

namespace bl {

AgeClock::AgeClock(qon::FileTime reached)
    : m_known(reached ? reached : qon::GetCurrentUtcTime()), m_tick(windows::GetTickCount64()) {}

qon::FileTime AgeClock::Now() { return std::min(Reached(), qon::GetCurrentUtcTime()); }

qon::FileTime AgeClock::DaysAgo(std::uint32_t days) {
  using qon::in_file_time::kDay;
  const qon::FileTime reached = Reached(), clock = qon::GetCurrentUtcTime();
  if (clock + kDay < reached) return 0;
  const qon::FileTime now = std::min(reached, clock);
  return days <= now / kDay ? now - days * kDay : 0;
}

qon::FileTime AgeClock::Reached() {
  using qon::in_file_time::kDay;
  constexpr qon::FileTime kSpeed = 24, kProductMade = 130645440000000000;  // 2015-01-01
  std::scoped_lock lock(m_lock);
  const std::uint64_t tick = windows::GetTickCount64();
  const qon::FileTime clock = qon::GetCurrentUtcTime();
  const qon::FileTime step = (tick - m_tick) * qon::in_file_time::kMillisecond * kSpeed;
  const qon::FileTime reached =
      std::clamp(clock, m_known - std::min(step, m_known), m_known + 7 * kDay + step);
  if (reached != clock && m_known >= kProductMade) return reached;
  m_known = clock;
  m_tick = tick;
  return clock;
}

}  // namespace bl
