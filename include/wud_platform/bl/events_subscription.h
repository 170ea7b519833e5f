// The subscribers of a component's events. Declare the events and the interface by which others
// subscribe to them, and the component has the rest:
//
//   struct IEngineEvents : qon::IObject {
//     static constexpr qon::InterfaceId iid = 0x974C73AD;
//     virtual qon::result_t OnEngineStarted() { return qon::eNotImplemented; }
//   };
//   struct IEngineEventsSubscription : IEventsSubscription<IEngineEvents> {
//     static constexpr qon::InterfaceId iid = 0x101CF6F6;
//   };
//
//   class Engine final : public Logic<EventsSubscriptionImpl<IEngineEventsSubscription>> {
//     …  NotifySinks(&IEngineEvents::OnEngineStarted);
//
// Sinks may subscribe and unsubscribe while they are told. Only those that are being told are held:
// a subscriber must unsubscribe before its last reference goes, as the components' base does.
#pragma once

#include <algorithm>
#include <mutex>
#include <vector>

#include "qon/object.h"
#include "wud_platform/bl/module_tracer.h"

namespace bl {

template <class Events>
struct IEventsSubscription : qon::IObject {
  using Sink = Events;
  virtual qon::result_t Subscribe(Sink* sink) { return qon::eNotImplemented; }
  virtual qon::result_t Unsubscribe(Sink* sink) { return qon::eNotImplemented; }
};

// `unknownSink` is what an attempt to unsubscribe a stranger gets.
template <class Subscription, qon::result_t unknownSink = qon::sFalse>
class EventsSubscriptionImpl : public Subscription {
 public:
  using Sink = typename Subscription::Sink;

  qon::result_t Subscribe(Sink* sink) override {
    std::scoped_lock lock(m_sinksLock);
    if (Find(sink) != m_sinks.end()) return qon::eAlreadyDone;
    m_sinks.push_back(sink);
    return qon::sOk;
  }
  qon::result_t Unsubscribe(Sink* sink) override {
    std::scoped_lock lock(m_sinksLock);
    const auto found = Find(sink);
    if (found == m_sinks.end()) return unknownSink;
    m_sinks.erase(found);
    return qon::sOk;
  }

 protected:
  // Calls one operation of every sink, in the order of their subscription. No lock is held then. A
  // sink that throws is traced, and the next one is told.
  template <class... Parameters, class... Arguments>
  void NotifySinks(qon::result_t (Sink::*operation)(Parameters...), const Arguments&... arguments) {
    for (const auto& sink : GetSinksSnapshot()) {
      try {
        (sink.Get()->*operation)(arguments...);
      } catch (...) {
        ManageHandlerException();
      }
    }
  }

  std::vector<qon::objptr_t<Sink>> GetSinksSnapshot() {
    std::scoped_lock lock(m_sinksLock);
    return {m_sinks.begin(), m_sinks.end()};
  }

 private:
  auto Find(Sink* sink) { return std::find(m_sinks.begin(), m_sinks.end(), sink); }

  std::mutex m_sinksLock;
  std::vector<Sink*> m_sinks;
};

}  // namespace bl
