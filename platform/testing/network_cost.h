// The price of the way to the Internet:
//
//   fake::ChangeNetwork({.type = windows::NetworkCostType::kFixed});
//
// Whoever listens is told.
#pragma once

#include <memory>
#include <vector>

#include "platform/windows/network_cost.h"

namespace fake {

struct Network {
  std::int32_t error = 0;  // an HRESULT
  windows::ConnectionCost cost;
  std::vector<std::weak_ptr<std::function<void()>>> handlers;
};

void ChangeNetwork(const windows::ConnectionCost& cost, std::int32_t error = 0);

}  // namespace fake
