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
// disconnected, whether it unsubscribes or not; any other sink is held until it unsubscribes.
#pragma once

#include <algorithm>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <vector>

#include "qon/object.h"
#include "wud_platform/bl/delivery_queue.h"

namespace bl {

template <class Events>
struct IEventsSubscription : qon::IObject {
  static_assert(std::is_base_of_v<qon::IEvents, Events>, "derive what sinks answer from IEvents");
  using Sink = Events;
  virtual qon::result_t Subscribe(Sink* sink) { return qon::eNotImplemented; }
  virtual qon::result_t Unsubscribe(Sink* sink) { return qon::eNotImplemented; }
};

// How a source of events holds one who hears them.
struct SinkHold {
  explicit SinkHold(qon::IEvents& sink);
  std::weak_ptr<void> alive;     // as long as the sink is to be told
  std::shared_ptr<void> object;  // keeps it alive; empty for a component, which others own
};

// As ManageHandlerException, for what a sink has thrown.
void ManageSinkException(qon::IEvents& sink);

// `unknownSink` is what an attempt to unsubscribe a stranger gets.
template <class Subscription, qon::result_t unknownSink = qon::sFalse>
class EventsSubscriptionImpl : public Subscription {
 public:
  using Sink = typename Subscription::Sink;

  qon::result_t Subscribe(Sink* sink) override {
    if (!sink) return qon::eInvalidArgument;
    const Subscriber subscriber{sink, SinkHold(*sink), std::make_shared<DeliveryQueue<Call>>()};
    std::scoped_lock lock(m_sinksLock);
    // First, as a new sink may stand where one that is gone has stood.
    std::erase_if(m_subscribers, [](const Subscriber& s) { return s.hold.alive.expired(); });
    if (Find(sink) != m_subscribers.end()) return qon::eAlreadyDone;
    m_subscribers.push_back(subscriber);
    return qon::sOk;
  }
  qon::result_t Unsubscribe(Sink* sink) override {
    std::optional<Subscriber> ended;  // let go outside the lock
    std::scoped_lock lock(m_sinksLock);
    const auto found = Find(sink);
    if (found == m_subscribers.end()) return unknownSink;
    ended = std::move(*found);
    m_subscribers.erase(found);
    return qon::sOk;
  }

 protected:
  // Calls one operation of every sink, in the order of their subscription. No lock is held then. A
  // sink that throws is traced, and the next one is told.
  template <class... Parameters, class... Arguments>
  void NotifySinks(qon::result_t (Sink::*operation)(Parameters...), const Arguments&... arguments) {
    for (const Subscriber& subscriber : GetSinksSnapshot()) {
      Tell(subscriber.sink, subscriber.hold.alive,
           [&](Sink& sink) { (sink.*operation)(arguments...); });
    }
  }

  // The same for sinks in other processes, which may hang. `runAsync` gets a task for each sink. A
  // sink hears of one event after another, in their order.
  template <class RunAsync, class... Parameters, class... Arguments>
  void NotifySinksAsync(RunAsync runAsync, qon::result_t (Sink::*operation)(Parameters...),
                        const Arguments&... arguments) {
    for (const auto& [sink, hold, calls] : GetSinksSnapshot()) {
      calls->Add([=](Sink& told) { (told.*operation)(arguments...); });
      runAsync([sink = sink, alive = hold.alive, calls = calls] {
        calls->DeliverAll([&](const Call& call) { Tell(sink, alive, call); });
      });
    }
  }

 private:
  using Call = std::function<void(Sink&)>;
  struct Subscriber {
    Sink* sink;
    SinkHold hold;
    std::shared_ptr<DeliveryQueue<Call>> calls;
  };

  static void Tell(Sink* sink, const std::weak_ptr<void>& alive, const auto& call) {
    const auto held = alive.lock();
    if (!held) return;
    try {
      call(*sink);
    } catch (...) {
      ManageSinkException(*sink);
    }
  }

  std::vector<Subscriber> GetSinksSnapshot() {
    std::scoped_lock lock(m_sinksLock);
    return m_subscribers;
  }

  auto Find(Sink* sink) {
    return std::find_if(m_subscribers.begin(), m_subscribers.end(),
                        [sink](const Subscriber& s) { return s.sink == sink; });
  }

  std::mutex m_sinksLock;
  std::vector<Subscriber> m_subscribers;
};

}  // namespace bl
