// Spreads the news that the anti-malware component has begun an advanced disinfection: to the rest
// of the product, and from there to the user interface.
#pragma once

#include "platform/product/anti_malware.h"
#include "wud_platform/bl/logic_base.h"
#include "wud_platform/bl/outside_calls.h"

namespace bl {

class AdvancedDisinfectionNotificationHandler final
    : public Logic<product::IAdvancedDisinfectionEvents> {
 public:
  explicit AdvancedDisinfectionNotificationHandler(LogicEnvironment& environment);
  result_t FinalConstruct() override;

  result_t OnAdvancedDisinfectionStarted() override;

 private:
  result_t OnAdvancedDisinfectionStartedMessage();

  OutsideCalls m_windows;  // the user interface may take its time
};

}  // namespace bl
