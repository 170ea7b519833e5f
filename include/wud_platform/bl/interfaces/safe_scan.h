// Safe scanning of the anti-malware engine.
#pragma once

#include "qon/object.h"

namespace bl {

enum class SafeScanState : std::uint32_t { kOff = 0, kOn = 1, kDefault = 2 };

// Both operations answer "not ready" until the engine has its databases.
struct ISafeScanLogic : qon::IObject {
  static constexpr qon::InterfaceId iid = 0xFA05D2BA;
  // 0 for yes, "false" for no.
  virtual qon::result_t IsSafeScanEnabled() { return qon::eNotImplemented; }
  virtual qon::result_t SetSafeScanState(SafeScanState state) { return qon::eNotImplemented; }
};

}  // namespace bl
