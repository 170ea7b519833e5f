#include "settings_upgrader.h"

namespace bl::upgrade {

std::shared_ptr<ISettingsUpgrader> CreateSettingsUpgrader(tessel::ITaskManager*) { return nullptr; }

}  // namespace bl::upgrade
