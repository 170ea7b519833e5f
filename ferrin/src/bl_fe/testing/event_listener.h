// The base of the classes that cmake/make_event_listeners.sh makes: an object outside the module
// that is called there.
#pragma once

#include <functional>
#include <string>
#include <tuple>
#include <vector>

#include "qon/object.h"

namespace bl {

// `EventsSubscription` is void when there is none of the usual kind.
template <class Interface, class EventsSubscription>
class EventListener : public qon::Object<Interface> {
 public:
  using Subscription = EventsSubscription;
  // Gets the operation's name: "IBalloonQueueEvents::OnBalloonsAvailable".
  using Answer = std::function<qon::result_t(const std::string& operation)>;

  explicit EventListener(Answer answer) : m_answer(std::move(answer)) {}

 protected:
  qon::result_t Call(const char* operation) { return m_answer(operation); }

 private:
  const Answer m_answer;
};

}  // namespace bl
