// Times to live are told in milliseconds, and kept as the time at which they end.
#pragma once

#include <algorithm>
#include <limits>

#include "qon/datetime.h"

namespace bl {

inline qon::FileTime ExpirationTime(std::uint32_t timeToLive) {
  return qon::GetCurrentUtcTime() + std::uint64_t{timeToLive} * 10'000;
}

// 0 when the time is over.
inline std::uint32_t RemainingTime(qon::FileTime expiration) {
  const qon::FileTime now = qon::GetCurrentUtcTime();
  const std::uint64_t left = expiration < now ? 0 : (expiration - now) / 10'000;
  return std::min<std::uint64_t>(left, std::numeric_limits<std::uint32_t>::max());
}

inline std::uint32_t SecondsToTimeToLive(std::uint32_t seconds) {
  return std::min<std::uint64_t>(std::uint64_t{seconds} * 1000,
                                 std::numeric_limits<std::uint32_t>::max());
}

}  // namespace bl
