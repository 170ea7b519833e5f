// Signs what the product sends, so that the receiver can tell it from what others send.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "qon/object.h"

namespace qon {

struct NyqSignResult {
  // The reputation network's own signature, over a payload that it gives along.
  struct Network {
    std::vector<std::uint8_t> signature;
    std::vector<std::uint8_t> payload;
  };
  std::vector<std::uint8_t> signature;
  std::optional<Network> network;
};

struct INyqIntegritySigner : IObject {
  static constexpr InterfaceId iid = 0x379CA1A2;
  // "Timeout" when the network does not answer in time; what there is by then is given.
  virtual result_t Sign(std::span<const std::uint8_t> payload, std::uint32_t milliseconds,
                        NyqSignResult& result) {
    return eNotImplemented;
  }
};

}  // namespace qon
