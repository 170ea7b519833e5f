// Holds off what the anti-malware component does in the background while at least one other
// component wants that.
#pragma once

#include <atomic>

#include "wud_platform/bl/delivery_queue.h"
#include "wud_platform/bl/interfaces/background_activities.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {

class AMBackgroundActivities final
    : public Logic<IAMBackgroundActivitiesState, IAMBackgroundActivitiesControl> {
 public:
  explicit AMBackgroundActivities(LogicEnvironment& environment);

  result_t IsAllowed(bool& allowed) override;
  result_t Suspend() override;
  result_t Resume() override;

 private:
  enum class Change { kSuspended, kResumed };
  void Notify(Change change);

  std::atomic<std::uint32_t> m_suspendCount{0};  // changed under the component's lock
  DeliveryQueue<Change> m_changes;               // in the order in which they happened
};

}  // namespace bl
