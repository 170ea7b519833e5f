// The user interfaces that are ready, each with its Windows session and its user.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "wud_platform/bl/events_subscription.h"

namespace bl {

// What cannot be found out about a process stays as it is here.
struct UiSessionInfo {
  std::uint32_t processId = 0;
  std::uint64_t sessionId = 0xFFFFFFFF;
  std::string userSid;
};

struct IUiSessionsProvider : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x1D1D6868;
  virtual qon::result_t GetSessions(std::vector<UiSessionInfo>& sessions) {
    return qon::eNotImplemented;
  }
};

struct IUiSessionEvents : qon::IEvents {
  virtual qon::result_t OnUiSessionStarted(const UiSessionInfo& session) {
    return qon::eNotImplemented;
  }
  virtual qon::result_t OnUiSessionStopped(const UiSessionInfo& session) {
    return qon::eNotImplemented;
  }
};
struct IUiSessionEventsSubscription : IEventsSubscription<IUiSessionEvents> {
  static constexpr qon::InterfaceId iid = 0xBAA9E5B6;
};

}  // namespace bl
