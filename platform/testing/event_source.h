// An event source of any kind: it has the interface `Source`, whose sinks are `Sink`s.
//
//   using ThreatsEvents = EventSource<IThreatsEventsSource, IThreatsEvents>;
//   ...
//   host.Get<ThreatsEvents>().Fire(&IThreatsEvents::OnThreatsChanged, changes);
//
// Sinks are held only while they are told, so that a subscription keeps nobody alive.
#pragma once

#include <algorithm>
#include <mutex>
#include <vector>

#include "qon/object.h"

namespace fake {

template <class Source, class Sink>
class EventSource final : public qon::Object<Source> {
 public:
  qon::result_t Subscribe(Sink* sink) override {
    std::scoped_lock lock(m_lock);
    if (m_refusal != qon::sOk) return m_refusal;
    m_sinks.push_back(sink);
    return qon::sOk;
  }
  qon::result_t Unsubscribe(Sink* sink) override {
    std::scoped_lock lock(m_lock);
    return std::erase(m_sinks, sink) ? qon::sOk : qon::eNotFound;
  }

  // Subscriptions fail with this from now on.
  void Refuse(qon::result_t result) {
    std::scoped_lock lock(m_lock);
    m_refusal = result;
  }
  std::size_t CountSinks() const {
    std::scoped_lock lock(m_lock);
    return m_sinks.size();
  }

  template <class... Parameters, class... Arguments>
  void Fire(qon::result_t (Sink::*event)(Parameters...), Arguments&&... arguments) {
    std::vector<qon::objptr_t<Sink>> sinks;
    {
      std::scoped_lock lock(m_lock);
      sinks.assign(m_sinks.begin(), m_sinks.end());
    }
    for (const auto& sink : sinks) ((*sink).*event)(arguments...);
  }

 private:
  mutable std::mutex m_lock;
  std::vector<Sink*> m_sinks;
  qon::result_t m_refusal = qon::sOk;
};

}  // namespace fake
