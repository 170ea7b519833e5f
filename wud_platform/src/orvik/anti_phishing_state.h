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
  // Answers whether the state is another one now. The lock must be held until that is told.
  bool Store(bool isOn, std::uint32_t reading);

  std::atomic<std::uint32_t> m_readings{0};  // begun so far
  // Guards the members below, and is held while the state is told, so that the last one told is the
  // present one.
  std::recursive_mutex m_stateLock;
  std::uint32_t m_storedReading = 0;
  bool m_isOn = true;
};

}  // namespace bl
