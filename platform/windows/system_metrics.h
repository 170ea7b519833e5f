// What kind of Windows this is, as far as its version does not say it.
#pragma once

#include <cstdint>

namespace windows {

enum SystemMetric : std::uint32_t {
  SM_TABLETPC = 86,
  SM_MEDIACENTER = 87,
  SM_STARTER = 88,
  SM_SERVERR2 = 89,
};

// 0 for no.
std::int32_t GetSystemMetrics(SystemMetric metric);

}  // namespace windows
