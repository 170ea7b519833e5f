// What the check of the system for vulnerable settings tells of itself.
#pragma once

#include <array>

#include "platform/tessel/records/statistics.h"

namespace tessel {

struct cSystemCheckStatistics : cTaskStatistics {
  using Base = cTaskStatistics;
  static constexpr qon::SerialId serid = 0x9C636000;
  // The eighth word says whether the item was found to be vulnerable.
  using Item = std::array<std::uint32_t, 8>;
  std::vector<std::optional<Item>> items;
  QON_FIELDS(cSystemCheckStatistics, items)
};

}  // namespace tessel
