/*
 * Tells a component, which is only tracked, from any other sink, which is held alive, and judges
 * what calls to sinks throw or return.
 */
#include "wud_platform/bl/listener.h"

#include "wud_platform/bl/logic_base.h"

namespace bl {

SinkHold::SinkHold(qon::IEvents& sink) {
  if (const auto component = logic_impl::LogicBase::TrackingPtrOf(sink)) {
    alive = *component;
    return;
  }
  object = HoldOutside(sink);
  alive = object;
}

void ManageSinkException(qon::IEvents& sink) {
  const auto component = logic_impl::LogicBase::TrackingPtrOf(sink);
  ManageHandlerException(component.value_or(std::weak_ptr<logic_impl::LogicBase>()));
}

bool IsRemoteFailure(qon::result_t result) {
  // The sign bit is masked off, so 0x0002xxxx and 0x8002xxxx both match.
  return (result >> 16 & 0x7FFF) == 0x0002 && result != eNotHandled;
}

}  // namespace bl
