#include "threat_settings_provider.h"

#include "wud_platform/bl/logic_constructor.h"
#include "wud_platform/bl/product_sync_data.h"

namespace bl {

const LogicConstructor kConstructor = Constructs<ThreatSettingsProviderLogic>(0x7B2E7BF5);

ThreatSettingsProviderLogic::ThreatSettingsProviderLogic(LogicEnvironment& environment)
    : Logic(environment, "ThreatSettingsProviderLogic") {}

result_t ThreatSettingsProviderLogic::IsEnabled() {
  return Guard([this] {
    return ReadProductSetting(Environment().Core(), &tessel::cProductSettings::EnableThreatSettings)
               ? qon::sOk
               : qon::sFalse;
  });
}

}  // namespace bl
