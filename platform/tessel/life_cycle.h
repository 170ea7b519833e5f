// The messages by which the host drives the module, once its core object is initialised. Those
// about a user interface carry its object.
#pragma once

#include <cstdint>

namespace tessel {

inline constexpr std::uint32_t kLifeCycleClass = 0xA4094CA0;
enum LifeCycleMessage : std::uint32_t {
  kStartUp = 0x384E7D1C,
  kStartUpFinished = 0x75A544A4,
  kPrepareToStop = 0xCDF441E7,
  kDeinitialise = 0x3E82504E,
  kUserInterfaceConnected = 0x506E3AE5,
  kUserInterfaceDisconnected = 0x387E4B05,
};

}  // namespace tessel
