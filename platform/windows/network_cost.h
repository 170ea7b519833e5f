// What Windows 8 and later know of the price of the way to the Internet.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>

namespace windows {

enum class NetworkCostType : std::uint32_t {
  kUnknown = 0,
  kUnrestricted = 1,
  kFixed = 2,
  kVariable = 3
};

struct ConnectionCost {
  NetworkCostType type = NetworkCostType::kUnrestricted;
  std::optional<bool> roaming, overDataLimit, approachingDataLimit;
};

// Answer an HRESULT. Without a way to the Internet there is no cost to be had.
std::int32_t GetInternetConnectionCost(ConnectionCost& cost);

// Calls the handler, in a thread of the machine's, whenever something about the network changes,
// for as long as it lives.
class NetworkStatusEvents {
 public:
  explicit NetworkStatusEvents(std::function<void()> handler);
  ~NetworkStatusEvents();
  NetworkStatusEvents(const NetworkStatusEvents&) = delete;

 private:
  const std::shared_ptr<std::function<void()>> m_handler;
};

}  // namespace windows
