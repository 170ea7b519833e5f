// Knows whether anyone of the product looks for phishing: the scan of web traffic or secure
// banking.
#pragma once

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

  // Guards the state, and is held while it is told, so that the last one told is the present one.
  std::recursive_mutex m_stateLock;
  bool m_isOn = true;
};

}  // namespace bl
