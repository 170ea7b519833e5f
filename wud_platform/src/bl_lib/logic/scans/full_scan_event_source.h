// Tells of the scans that look at the whole machine: the one that is made for it, and any other
// whose objects come to the same.
#pragma once

#include "wud_platform/bl/interfaces/full_scan_events.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {

class FullScanCompletedEventSource final : public Logic<IFullScanEventSource> {
 public:
  explicit FullScanCompletedEventSource(LogicEnvironment& environment);

  Connection SubscribeFullScanEvents(StateChanged handler) override;

 private:
  void OnTaskStateChanged(const tessel::cProfileBase& task);
  bool IsFullScanTask(std::uint32_t taskId) const;

  Signal<void(const tessel::cProfileBase&)> m_onStateChanged;
};

}  // namespace bl
