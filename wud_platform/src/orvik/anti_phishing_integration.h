// Passes on what the web protection finds of phishing.
#pragma once

#include "platform/tessel/records/alerts.h"
#include "platform/tessel/records/detections.h"
#include "wud_platform/bl/interfaces/anti_phishing.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {

class AntiPhishingIntegrationLogic final
    : public Logic<EventsSubscriptionImpl<IAntiPhishingEventsSubscription>> {
 public:
  explicit AntiPhishingIntegrationLogic(LogicEnvironment& environment);

 private:
  void OnPhishingDetect(const tessel::cAPhishExPhishingDetect& detection);
  result_t OnLateDetection(const tessel::cAntiPhishingLateAskAction& detection);
};

}  // namespace bl
