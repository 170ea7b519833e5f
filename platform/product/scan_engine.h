// The anti-malware engine works with the light part of its databases at level 1 and with all of
// them at level 2.
#pragma once

#include <cstdint>

#include "qon/object.h"

namespace product {

using qon::result_t;

// A switch that goes on; waiting for its end is optional.
struct IScanLevelOperation : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x462D1BEE;
  virtual result_t Wait() { return qon::eNotImplemented; }
};
struct IScanLevelControl : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x462D1BED;
  static constexpr qon::ClassId clsid = 0x973862BE;
  virtual result_t SetScanLevel(std::uint32_t level, IScanLevelOperation** operation) {
    return qon::eNotImplemented;
  }
};

// The engine as a whole. It answers IEngineSafeScanControl.
struct IEngineFacade : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x54F4E512;
  static constexpr qon::ClassId clsid = 0x973862BE;
};
struct IEngineSafeScanControl : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x2F4E66F7;
  virtual result_t SetSafeScanMode(bool enabled) { return qon::eNotImplemented; }
};

struct IScanLevelEvents : qon::IEvents {
  static constexpr qon::InterfaceId iid = 0x748DA865;
  virtual result_t OnFullScanLevelActivated() { return qon::eNotImplemented; }
};
struct IScanLevelEventsSource : qon::IObject {
  static constexpr qon::InterfaceId iid = 0xFE0CEF56;
  virtual result_t Subscribe(IScanLevelEvents* sink) { return qon::eNotImplemented; }
  virtual result_t Unsubscribe(IScanLevelEvents* sink) { return qon::eNotImplemented; }
};

// What the anti-malware component does in the background, it does only while it may.
struct IBackgroundActivitiesEvents : qon::IObject {
  static constexpr qon::InterfaceId iid = 0xC4AE76CC;
  virtual result_t OnBackgroundActivitiesResumed() { return qon::eNotImplemented; }
  virtual result_t OnBackgroundActivitiesSuspended() { return qon::eNotImplemented; }
};

}  // namespace product
