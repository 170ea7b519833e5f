// The user's membership of the maker's club:
//
//   host.Get<fake::MorvathFan>().isFan = true;
//   host.Get<fake::MorvathFanEvents>().Fire(&IMorvathFanSettingsEvents::OnMorvathFanStatusChanged,
//                                           true);
#pragma once

#include <atomic>

#include "platform/product/morvath_fan.h"
#include "platform/testing/event_source.h"

namespace fake {

class MorvathFan final : public qon::Object<product::IMorvathFanSettings> {
 public:
  MorvathFan();
  ~MorvathFan() override;

  // Atomic, so a test can change it while other threads ask. Setting it tells nobody: listeners
  // hear of a change only when the test fires the event as well.
  std::atomic<bool> isFan{false};

  // The comma assigns the status first and then returns sOk.
  qon::result_t GetStatus(bool& status) override { return status = isFan, qon::sOk; }
};

using MorvathFanEvents =
    EventSource<product::IMorvathFanSettingsEventsSource, product::IMorvathFanSettingsEvents>;

}  // namespace fake
