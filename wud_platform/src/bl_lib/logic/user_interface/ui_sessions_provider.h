// Lists the user interfaces that are ready and tells who comes and goes.
#pragma once

#include "wud_platform/bl/interfaces/ui_sessions.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {

class UiSessionsProvider final
    : public Logic<IUiSessionsProvider, EventsSubscriptionImpl<IUiSessionEventsSubscription>> {
 public:
  explicit UiSessionsProvider(LogicEnvironment& environment);

  result_t GetSessions(std::vector<UiSessionInfo>& sessions) override;

 private:
  void OnGuiReady(std::uint32_t processId);
  void OnGuiDisconnected(std::uint32_t processId);
  UiSessionInfo Describe(std::uint32_t processId);

  // The component's lock guards the list, and keeps the events in its order.
  std::vector<UiSessionInfo> m_sessions;
};

}  // namespace bl
