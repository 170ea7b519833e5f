// Times that are stored or sent as seconds since 1970.
#pragma once

#include "qon/datetime.h"

namespace bl {

constexpr qon::DateTime UnixSecondsToDatetime(std::int64_t seconds) {
  constexpr std::int64_t kSecondsFromYear1To1970 = 62135596800;
  constexpr std::int64_t kUnitsInSecond = 100'000'000;
  return {static_cast<std::uint64_t>((seconds + kSecondsFromYear1To1970) * kUnitsInSecond)};
}

}  // namespace bl
