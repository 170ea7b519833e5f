// Carries settings over from the configuration file of an older version.
#pragma once

#include <memory>
#include <string>

#include "platform/tessel/task_manager.h"
#include "qon/result.h"

namespace bl::upgrade {

struct ISettingsUpgrader {
  virtual ~ISettingsUpgrader() = default;
  virtual qon::result_t Upgrade(const std::u16string& configurationFile) = 0;
};

// Empty while this product has nothing to upgrade settings with.
std::shared_ptr<ISettingsUpgrader> CreateSettingsUpgrader(tessel::ITaskManager* taskManager);

}  // namespace bl::upgrade
