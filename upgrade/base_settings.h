// Which of the product's own settings outlive a reset, and an upgrade from another version.
#pragma once

#include "platform/tessel/records/product_settings.h"

namespace bl::upgrade {

enum class CopyMode : std::uint32_t {
  kUpgrade = 0,
  kReset = 1,
  kAll = 2,
};

// Copies from the settings in use. Only a product that is controlled from its user interface keeps
// the switch of the self-defence. A guard without a password is switched off.
void CopyBaseSettingsFields(tessel::cBLBaseSettings& target, const tessel::cBLBaseSettings& running,
                            CopyMode mode, bool isGuiController);

}  // namespace bl::upgrade
