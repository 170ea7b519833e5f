// Whether the anti-malware engine has started, and the news that it has.
#pragma once

#include "wud_platform/bl/events_subscription.h"

namespace bl {

struct IAvEngineStartupMonitor : qon::IObject {
  static constexpr qon::InterfaceId iid = 0xDFBF257A;
  virtual qon::result_t IsStarted(bool& started) { return qon::eNotImplemented; }
};

struct IAvEngineStartupEvents : qon::IEvents {
  static constexpr qon::InterfaceId iid = 0x974C73AD;
  // Once; whoever subscribes later is not told.
  virtual qon::result_t OnAvEngineStarted() { return qon::eNotImplemented; }
};

struct IAvEngineStartupEventsSubscription : IEventsSubscription<IAvEngineStartupEvents> {
  static constexpr qon::InterfaceId iid = 0x101CF6F6;
};

}  // namespace bl
