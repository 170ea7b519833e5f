// The subscribers of a component's events. Declare the events and the interface by which others
// subscribe to them, and the component has the rest:
//
//   struct IEngineEvents : qon::IEvents {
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
// Sinks may subscribe and unsubscribe while they are told. A component is told until it is
// disconnected, whether it unsubscribes or not; any other sink is held until it unsubscribes or its
// process is gone.
#pragma once

#include <algorithm>
#include <iterator>
#include <mutex>
#include <optional>
#include <vector>

#include "qon/exception.h"
#include "qon/object.h"
#include "qon/sync.h"
#include "wud_platform/bl/listener.h"
#include "wud_platform/bl/module_tracer.h"
#include "wud_platform/bl/retried_step.h"

namespace bl {

template <class Events>
struct IEventsSubscription : qon::IObject {
  static_assert(std::is_base_of_v<qon::IEvents, Events>, "derive what sinks answer from IEvents");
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
    if (!sink) return qon::eInvalidArgument;
    return qon::Guard(ModuleTracer().Get(), [&] {
      const Listener<Sink> listener(*sink);
      // First, as a new sink may stand where one that is gone has stood.
      ForgetThoseWhoAreGone();
      std::scoped_lock lock(m_sinksLock);
      if (Find(sink) != m_listeners.end()) return qon::eAlreadyDone;
      m_listeners.push_back(listener);
      return qon::sOk;
    });
  }
  qon::result_t Unsubscribe(Sink* sink) override {
    std::optional<Listener<Sink>> ended;  // let go outside the lock
    std::scoped_lock lock(m_sinksLock);
    const auto found = Find(sink);
    if (found == m_listeners.end()) return unknownSink;
    ended = std::move(*found);
    ended->Forget();
    m_listeners.erase(found);
    return qon::sOk;
  }

 protected:
  // Calls one operation of every sink, in the order of their subscription. No lock is held then. A
  // sink that throws is traced, and the next one is told. Sinks in other processes are waited for a
  // second at most.
  template <class... Parameters, class... Arguments>
  void NotifySinks(qon::result_t (Sink::*operation)(Parameters...), const Arguments&... arguments) {
    OutsideCallsInProgress calls;
    for (const auto& listener : GetListeners()) {
      TryThreeTimes([&] { return listener.Tell(calls, operation, arguments...), qon::sOk; });
    }
  }

  // For LogicBase::TellAsync, which waits for nobody.
  std::vector<Listener<Sink>> GetListeners() {
    ForgetThoseWhoAreGone();
    Listeners told;
    TryThreeTimes([&] { return told = qon::CopyUnder(m_sinksLock, m_listeners), qon::sOk; });
    return told;
  }

 private:
  using Listeners = std::vector<Listener<Sink>>;

  void ForgetThoseWhoAreGone() {
    Listeners gone;  // let go outside the lock
    std::scoped_lock lock(m_sinksLock);
    const auto first = std::stable_partition(m_listeners.begin(), m_listeners.end(),
                                             [](const auto& l) { return !l.IsGone(); });
    gone.assign(std::move_iterator(first), std::move_iterator(m_listeners.end()));
    m_listeners.erase(first, m_listeners.end());
  }

  auto Find(Sink* sink) {
    return std::find_if(m_listeners.begin(), m_listeners.end(),
                        [sink](const auto& listener) { return listener.Address() == sink; });
  }

  std::mutex m_sinksLock;
  Listeners m_listeners;
};

}  // namespace bl
