// Knows whether anyone of the product looks for phishing: the scan of web traffic or secure
// banking.
#pragma once

#include "wud_platform/bl/delivery_queue.h"
#include "wud_platform/bl/interfaces/anti_phishing.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {

class AntiPhishingStateLogic final
    : public Logic<EventsSubscriptionImpl<IAntiPhishingStateEventsSubscription>> {
 public:
  explicit AntiPhishingStateLogic(LogicEnvironment& environment);

 private:
  void OnStartup(bool);
  void OnTaskSettingsChanged(const tessel::cProfileBase& profile);
  bool ComputeState() const;
  void Store(bool isOn, std::uint32_t reading, bool isToBeTold);

  std::atomic<std::uint32_t> m_readings{0};  // begun so far
  // Guarded by the component's lock.
  std::uint32_t m_storedReading = 0;
  bool m_isOn = true;
  DeliveryQueue<bool> m_changes;  // filled under the lock: the last one told is the present state
};

}  // namespace bl
