// Times to live are told in milliseconds, and kept as the time at which they begin and end. The
// longest that can be told stands for one without end.
#pragma once

#include <algorithm>
#include <limits>

#include "qon/datetime.h"

namespace bl {

inline constexpr std::uint32_t kWithoutEnd = std::numeric_limits<std::uint32_t>::max();

struct Lifetime {
  qon::FileTime begin = 0;
  qon::FileTime end = 0;
};

inline Lifetime BeginLife(std::uint32_t timeToLive) {
  const qon::FileTime now = qon::GetCurrentUtcTime();
  return {now, now + timeToLive * qon::in_file_time::kMillisecond};
}

// 0 when it is over. After the clock was set back, a life may be still to begin, and has all of it.
inline std::uint32_t RemainingTime(const Lifetime& life) {
  // Older files have lost some of it between two looks at the clock.
  constexpr std::uint64_t kLongest = kWithoutEnd - 1'000;
  const auto milliseconds = [](qon::FileTime from, qon::FileTime to) {
    return from < to ? (to - from) / qon::in_file_time::kMillisecond : 0;
  };
  const std::uint64_t whole = milliseconds(life.begin, life.end);
  if (whole >= kLongest) return kWithoutEnd;
  return std::min(whole, milliseconds(qon::GetCurrentUtcTime(), life.end));
}

inline std::uint32_t SecondsToTimeToLive(std::uint32_t seconds) {
  return std::min<std::uint64_t>(std::uint64_t{seconds} * 1000, kWithoutEnd);
}

}  // namespace bl
