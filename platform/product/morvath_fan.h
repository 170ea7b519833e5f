// Whether the user has joined the maker's club.
#pragma once

#include "qon/object.h"

namespace product {

struct IMorvathFanSettings : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x606440D6;
  // Keeps GetStatus in its place as the second method declared here.
  virtual qon::result_t Reserved3() { return qon::eNotImplemented; }
  // Tells the status at the time of the call; later changes reach the sinks of
  // IMorvathFanSettingsEventsSource.
  virtual qon::result_t GetStatus(bool& isFan) { return qon::eNotImplemented; }
};

struct IMorvathFanSettingsEvents : qon::IEvents {
  static constexpr qon::InterfaceId iid = 0x342C5E73;
  virtual qon::result_t OnMorvathFanStatusChanged(bool isFan) { return qon::eNotImplemented; }
};
struct IMorvathFanSettingsEventsSource : qon::IObject {
  static constexpr qon::InterfaceId iid = 0xE457688D;
  virtual qon::result_t Subscribe(IMorvathFanSettingsEvents* sink) { return qon::eNotImplemented; }
  // There is no subscription token, so the sink's own pointer identifies what to remove.
  virtual qon::result_t Unsubscribe(IMorvathFanSettingsEvents* sink) {
    return qon::eNotImplemented;
  }
};

}  // namespace product
