// One who is told of something. A component is told until it is disconnected, by the thread that
// has something to tell. Anybody else may live in another process: he is held until this goes, is
// told on a worker of his own with copies of everything, and is forgotten once his process is gone.
#pragma once

#include <functional>
#include <memory>
#include <type_traits>

#include "qon/object.h"
#include "qon/record.h"
#include "wud_platform/bl/delivery_queue.h"
#include "wud_platform/bl/outside_calls.h"
#include "wud_platform/bl/retried_step.h"

namespace bl {

struct SinkHold {
  explicit SinkHold(qon::IEvents& sink);
  std::weak_ptr<void> alive;     // as long as the sink is to be told
  std::shared_ptr<void> object;  // keeps it alive; empty for a component, which others own
};

// As ManageHandlerException, for what a sink has thrown.
void ManageSinkException(qon::IEvents& sink);

// How the host's remote calls fail when the other process is gone. Such a code need not be
// negative.
bool IsRemoteFailure(qon::result_t result);

template <class Sink>
class Listener {
 public:
  explicit Listener(Sink& sink) : m_sink(&sink), m_hold(sink) {
    if (m_hold.object) {
      m_outside = std::make_shared<OutsideCalls>();
    } else {
      m_inside = std::make_shared<DeliveryQueue<Call>>();
    }
  }

  Sink* Address() const { return m_sink; }
  bool IsGone() const { return m_hold.alive.expired() || (m_outside && m_outside->IsClosed()); }

  // He hears nothing more, not even what waits for him.
  void Forget() const {
    if (m_outside) m_outside->Close();
  }

  // Returns when he has been told; one who is outside may need longer than the module waits.
  template <class... Parameters, class... Arguments>
  void Tell(qon::result_t (Sink::*event)(Parameters...), const Arguments&... arguments) const {
    OutsideCallsInProgress calls;
    Tell(calls, event, arguments...);
  }
  // The same for several listeners: those who are outside are waited for together, later.
  template <class... Parameters, class... Arguments>
  void Tell(OutsideCallsInProgress& calls, qon::result_t (Sink::*event)(Parameters...),
            const Arguments&... arguments) const {
    if (m_outside) {
      calls.Add(m_outside, MakeOutsideCall(event, arguments...));
    } else {
      MakeIfAlive([&](Sink& sink) { return (sink.*event)(arguments...); });
    }
  }
  // Returns at once. Events arrive one after another, in their order. `runAsync` gets the task of
  // telling a component.
  template <class RunAsync, class... Parameters, class... Arguments>
  void TellAsync(RunAsync runAsync, qon::result_t (Sink::*event)(Parameters...),
                 const Arguments&... arguments) const {
    TryThreeTimes([&] {
      if (m_outside) {
        m_outside->Add(MakeOutsideCall(event, arguments...));
      } else {
        m_inside->Add([=](Sink& sink) { return (sink.*event)(arguments...); });
      }
      return qon::sOk;
    });
    if (m_outside) return;
    TryThreeTimes([&] {
      runAsync([listener = *this] {
        listener.m_inside->DeliverAll([&](const Call& call) { listener.MakeIfAlive(call); });
      });
      return qon::sOk;
    });
  }

 private:
  using Call = std::function<qon::result_t(Sink&)>;

  template <class Argument>
  static auto Copy(const Argument& argument) {
    static_assert(!std::is_pointer_v<Argument>, "what it points to may be gone by then");
    if constexpr (std::is_same_v<Argument, qon::RecordRef>) {
      return argument.Copy();
    } else {
      return argument;
    }
  }

  template <class... Parameters, class... Arguments>
  OutsideCalls::Call MakeOutsideCall(qon::result_t (Sink::*event)(Parameters...),
                                     const Arguments&... arguments) const {
    return [sink = m_sink, held = m_hold.object, calls = std::weak_ptr(m_outside), event,
            ... copies = Copy(arguments)] {
      const auto call = [&](Sink& told) { return (told.*event)(copies...); };
      if (!IsRemoteFailure(Make(*sink, call))) return;
      if (const auto line = calls.lock()) line->Close();
    };
  }

  static qon::result_t Make(Sink& sink, const auto& call) {
    try {
      return call(sink);
    } catch (...) {
      ManageSinkException(sink);
      return qon::eUnexpected;
    }
  }
  void MakeIfAlive(const auto& call) const {
    if (const auto held = m_hold.alive.lock()) Make(*m_sink, call);
  }

  Sink* m_sink;
  SinkHold m_hold;
  // For one of the two kinds each.
  std::shared_ptr<OutsideCalls> m_outside;
  std::shared_ptr<DeliveryQueue<Call>> m_inside;
};

}  // namespace bl
