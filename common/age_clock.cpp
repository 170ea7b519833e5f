#include "common/age_clock.h"

#include <algorithm>

#include "platform/windows/clock.h"
#include "qon/datetime.h"

namespace bl {
namespace {

constexpr qon::FileTime kProductMade = 130645440000000000;  // 2015-01-01

}  // namespace

bool IsClockLost() { return qon::GetCurrentUtcTime() < kProductMade; }

AgeClock::AgeClock(qon::FileTime reached) {
  std::scoped_lock lock(s_lock);
  m_known = {reached ? reached : qon::GetCurrentUtcTime(),
             s_fresh.time ? s_fresh.tick : windows::GetTickCount64()};
}

void AgeClock::SetFreshDate(qon::FileTime date) {
  std::scoped_lock lock(s_lock);
  s_fresh = {date, windows::GetTickCount64()};
}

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
  constexpr qon::FileTime kSpeed = 24;
  std::scoped_lock lock(s_lock);
  const Moment now{qon::GetCurrentUtcTime(), windows::GetTickCount64()};
  const auto stepSince = [&](const Moment& known) {
    return (now.tick - known.tick) * qon::in_file_time::kMillisecond * kSpeed;
  };
  // One wrong date of the maker's would else cost everybody what he has.
  const bool isPlausible = s_fresh.time && s_fresh.time < m_known.time + 366 * kDay;
  if (isPlausible && s_fresh.tick >= m_known.tick) m_known = s_fresh;
  const qon::FileTime step = stepSince(m_known);
  qon::FileTime latest = m_known.time + 7 * kDay + step;
  if (s_fresh.time) latest = std::min(latest, s_fresh.time + 7 * kDay + stepSince(s_fresh));
  const qon::FileTime earliest = std::min(m_known.time - std::min(step, m_known.time), latest);
  const qon::FileTime reached = std::clamp(now.time, earliest, latest);
  if (reached != now.time && m_known.time >= kProductMade) return reached;
  m_known = now;
  return now.time;
}

}  // namespace bl
