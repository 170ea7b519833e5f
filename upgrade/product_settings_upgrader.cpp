#include "upgrade/product_settings_upgrader.h"

#include "qon/tessel_result.h"
#include "upgrade/settings_upgrader.h"
#include "wud_platform/bl/bl_core.h"
#include "wud_platform/bl/logic_constructor.h"

namespace bl {

const LogicConstructor kConstructor = Constructs<ProductSettingsUpgrader>(0xEDDA2305);

ProductSettingsUpgrader::ProductSettingsUpgrader(LogicEnvironment& environment)
    : Logic(environment, "ProductSettingsUpgrader") {}

result_t ProductSettingsUpgrader::Upgrade(const std::u16string& path, std::uint32_t mode) {
  return UpgradePrepared(nullptr, path, mode);
}

result_t ProductSettingsUpgrader::UpgradePrepared(ISourceFilePreparer* preparer,
                                                  const std::u16string& path, std::uint32_t mode) {
  if (path.empty() || (mode != 0 && mode != 2)) return qon::eInvalidArgument;
  try {
    const auto core = Environment().Core();
    const auto upgrader = upgrade::CreateSettingsUpgrader(
        &Environment().GetTM(), core ? core->QueryService<IPersistentStorage>() : nullptr);
    if (!upgrader) return qon::eUnexpected;
    const result_t result = upgrader->Upgrade(preparer, path, mode);
    return result < 0 ? ts_qon::TesselErrorToQonResult(result) : qon::sOk;
  } catch (const std::exception& failure) {
    QON_TRACE(Tracer(), 300) << "UPGR\tUpgrade failed: " << failure;
    return qon::eUnspecified;
  }
}

}  // namespace bl
