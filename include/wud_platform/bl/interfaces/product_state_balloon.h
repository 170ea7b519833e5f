// Goes with the balloon by which the user is told of an item of the product's state.
#pragma once

#include "qon/record.h"

namespace bl {

struct ProductStateBalloonInfo {
  static constexpr qon::SerialId serid = 0x6B5E2A56;
  std::uint32_t stateId = 0;  // a checksum of the name
  std::u16string stateName;
  QON_FIELDS(ProductStateBalloonInfo, stateId, stateName)
};

}  // namespace bl
