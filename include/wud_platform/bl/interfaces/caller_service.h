// A service that acts with the rights of whoever asks it. Programs outside of the host get, in its
// place, what it answers here; calls from within the host are the host's own.
#pragma once

#include <cstdint>

#include "qon/object.h"

namespace bl {

struct ICallerService : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x6B0F27D3;
  // The service's interface for the user of the calling process.
  virtual qon::result_t GetForCaller(std::uint32_t processId, qon::InterfaceId id, void** out) {
    return qon::eNotImplemented;
  }
};

}  // namespace bl
