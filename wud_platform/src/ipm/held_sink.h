// One who waits to be told something. A component is told until it is disconnected; anybody else is
// held until this goes.
#pragma once

#include "wud_platform/bl/events_subscription.h"

namespace bl::ipm {

template <class Sink>
class HeldSink {
 public:
  explicit HeldSink(Sink& sink) : m_sink(&sink), m_hold(sink) {}

  Sink* Address() const { return m_sink; }
  bool IsGone() const { return m_hold.alive.expired(); }

  // What the other side throws is traced.
  template <class... Parameters, class... Arguments>
  void Tell(qon::result_t (Sink::*event)(Parameters...), const Arguments&... arguments) const {
    const auto held = m_hold.alive.lock();
    if (!held) return;
    try {
      (m_sink->*event)(arguments...);
    } catch (...) {
      ManageSinkException(*m_sink);
    }
  }

 private:
  Sink* m_sink;
  SinkHold m_hold;
};

}  // namespace bl::ipm
