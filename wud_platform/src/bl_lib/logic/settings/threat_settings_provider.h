// Tells others whether the product's settings allow for settings of threats.
#pragma once

#include "wud_platform/bl/interfaces/threat_settings_provider.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {

class ThreatSettingsProviderLogic final : public Logic<IThreatSettingsProvider> {
 public:
  explicit ThreatSettingsProviderLogic(LogicEnvironment& environment);

  result_t IsEnabled() override;
};

}  // namespace bl
