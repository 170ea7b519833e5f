// The way of old settings from version to version, up to the product's own.
#pragma once

#include <memory>

#include "upgrade/freg_context.h"
#include "upgrade/settings_operations.h"

namespace bl::upgrade {

// From 13 to 13, 13 to 14, 14 to 14, 14 to 15, 15 to 15, 15 to 16 and 16 to 16.
template <int from, int to>
class UpgraderVerToVerImpl final : public UpgraderVerToVerBase {
 public:
  result_t Upgrade() override;
};

// The rules for settings of a version from 13 to 16; throws for others.
void GetCopyRules(std::vector<CopyRule>& rules, std::uint32_t version);

// The name of what an intermediate version began with (LoadDefaults): there are 14 and 15.
std::u16string GetDefaultsName(std::uint8_t version);

// Brings `source` into `target`, which has the product's own version. `source` becomes the settings
// as the last version before that has them. Settings of versions that are not known change nothing.
// Throws an UpgradeException for the first step that fails.
void RunVersionChain(std::shared_ptr<IUpgradeContext>& source,
                     const std::shared_ptr<IUpgradeContext>& target);

}  // namespace bl::upgrade
