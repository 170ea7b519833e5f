// Carries over settings when another module of the product asks for it, as the start does by
// itself.
#pragma once

#include "wud_platform/bl/interfaces/product_settings_upgrader.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {

class ProductSettingsUpgrader final : public Logic<IProductSettingsUpgrader> {
 public:
  explicit ProductSettingsUpgrader(LogicEnvironment& environment);

  result_t Upgrade(const std::u16string& path, std::uint32_t mode) override;
  result_t UpgradePrepared(ISourceFilePreparer* preparer, const std::u16string& path,
                           std::uint32_t mode) override;
};

}  // namespace bl
