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
  void Read(bool isToBeTold);
  bool ComputeState() const;

  // Tasks may change at once. Each change is read after the one before was told: the last one told
  // is the present state.
  DeliveryQueue<bool> m_readings;
  bool m_isOn = true;  // for the readings
};

}  // namespace bl
