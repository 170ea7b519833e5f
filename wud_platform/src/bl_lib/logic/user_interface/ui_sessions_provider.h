// Lists the user interfaces that are ready and tells who comes and goes.
#pragma once

#include "wud_platform/bl/delivery_queue.h"
#include "wud_platform/bl/interfaces/ui_sessions.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {

class UiSessionsProvider final
    : public Logic<IUiSessionsProvider, EventsSubscriptionImpl<IUiSessionEventsSubscription>> {
 public:
  explicit UiSessionsProvider(LogicEnvironment& environment);

  result_t GetSessions(std::vector<UiSessionInfo>& sessions) override;

 private:
  struct Event {
    result_t (IUiSessionEvents::*operation)(const UiSessionInfo&);
    UiSessionInfo session;
  };

  void OnGuiReady(std::uint32_t processId);
  void OnGuiDisconnected(std::uint32_t processId);
  UiSessionInfo Describe(std::uint32_t processId);
  void DeliverEvents();

  // The component's lock guards the list, and keeps the events in its order.
  std::vector<UiSessionInfo> m_sessions;
  DeliveryQueue<Event> m_events;
};

}  // namespace bl
