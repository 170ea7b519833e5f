// Notices the first start of the anti-malware engine.
#pragma once

#include <atomic>

#include "wud_platform/bl/interfaces/av_engine_startup.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {

class AvEngineStartupMonitor final
    : public Logic<IAvEngineStartupMonitor,
                   EventsSubscriptionImpl<IAvEngineStartupEventsSubscription>> {
 public:
  explicit AvEngineStartupMonitor(LogicEnvironment& environment);

  result_t IsStarted(bool& started) override;

 private:
  void OnEngineStartMessage();

  std::atomic<bool> m_started{false};
};

}  // namespace bl
