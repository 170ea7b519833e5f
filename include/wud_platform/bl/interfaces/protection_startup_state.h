// In which state protection came up after the product had started.
#pragma once

#include "wud_platform/bl/events_subscription.h"

namespace bl {

enum class ProtectionStartupState : std::uint32_t {
  kUnknown = 0,
  kRunningFaulty = 1,
  kRunning = 2,
};

struct IProtectionStartupState : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x89004379;
  virtual qon::result_t GetState(ProtectionStartupState& state) { return qon::eNotImplemented; }
};

struct IProtectionStartupEvents : qon::IEvents {
  // Once, when the state becomes known.
  virtual qon::result_t OnProtectionStarted(ProtectionStartupState state) {
    return qon::eNotImplemented;
  }
};

struct IProtectionStartupEventsSubscription : IEventsSubscription<IProtectionStartupEvents> {
  static constexpr qon::InterfaceId iid = 0x9C7C68B4;
};

}  // namespace bl
