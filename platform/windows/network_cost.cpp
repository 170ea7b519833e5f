/*
 * Keeps the cost and the error of the network in the machine's state, where one call reads them
 * and another changes them and tells the listeners.
 */
#include "platform/windows/network_cost.h"

#include "platform/testing/network_cost.h"
#include "platform/windows/machine_state.h"

namespace windows {

std::int32_t GetInternetConnectionCost(ConnectionCost& cost) {
  LockedMachine machine;
  const auto& network = machine->Part<fake::Network>();
  // A negative HRESULT is a failure, and leaves the caller's cost as it was.
  if (network.error >= 0) cost = network.cost;
  return network.error;
}

NetworkStatusEvents::NetworkStatusEvents(std::function<void()> handler)
    : m_handler(std::make_shared<std::function<void()>>(std::move(handler))) {
  LockedMachine()->Part<fake::Network>().handlers.push_back(m_handler);
}
NetworkStatusEvents::~NetworkStatusEvents() = default;

}  // namespace windows

namespace fake {

void ChangeNetwork(const windows::ConnectionCost& cost, std::int32_t error) {
  std::vector<std::weak_ptr<std::function<void()>>> handlers;
  {
    windows::LockedMachine machine;
    auto& network = machine->Part<Network>();
    network.cost = cost;
    network.error = error;
    handlers = network.handlers;
  }
  // Runs on a copy after the lock is gone, so a handler may ask for the cost itself.
  for (const auto& tracked : handlers) {
    if (const auto handler = tracked.lock()) (*handler)();
  }
}

}  // namespace fake
