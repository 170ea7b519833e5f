// Hands upgraded settings to the host, which knows what the running product's tasks and services
// make of them.
#pragma once

#include <string>
#include <vector>

#include "platform/qon/storage.h"
#include "platform/tessel/task_manager.h"
#include "upgrade/base_settings.h"
#include "upgrade/profiles/profile_tree.h"
#include "upgrade/services/product_configuration.h"
#include "upgrade/upgrade_context.h"

namespace bl::upgrade {

// A settings file of the newer framework also has settings and persistent data of services. Adds
// the names of all that got its settings here. Throws when the running product cannot be reached; a
// host that makes nothing of the settings is no failure. The rest is as for ApplyProductConfig.
void ExportSettings(IUpgradeContext& settings, qon::IStorage* services,
                    qon::IStorage* persistentData, std::vector<std::u16string>& exportedNames,
                    CopyMode mode, tessel::ITaskManager& tasks,
                    const std::set<std::u16string>& leaveOut, ServiceNames* storedServices,
                    FormerPrograms* programs);

}  // namespace bl::upgrade
