// Whether the machine has a network.
#pragma once

#include "qon/object.h"

namespace qon {

inline constexpr std::uint32_t NetworkStateInternet = 1u << 1;

struct INetworkInformationProvider : IObject {
  static constexpr InterfaceId iid = 0xF36907D8;
  virtual result_t GetNetworkState(std::uint32_t& state) { return eNotImplemented; }
};

struct INetworkStateEvents : IEvents {
  static constexpr InterfaceId iid = 0x721159E6;
  virtual result_t OnNetworkStateChanged(std::uint32_t state) { return eNotImplemented; }
};
struct INetworkStateEventsSource : IObject {
  static constexpr InterfaceId iid = 0x73077B81;
  virtual result_t Subscribe(INetworkStateEvents* sink) { return eNotImplemented; }
  virtual result_t Unsubscribe(INetworkStateEvents* sink) { return eNotImplemented; }
};

}  // namespace qon
