// Finishes the upgraded profiles of the product before it gets them.
#pragma once

#include "platform/tessel/records/product_settings.h"
#include "platform/tessel/task_manager.h"
#include "upgrade/base_settings.h"

namespace bl::upgrade {

// Groups are switched on and off by what is in them. Whether anything has changed.
bool ClearGroupProfileStates(tessel::cProfileTree& profile);
// Settings that came from another version count as written by this one.
bool RefreshTaskSettingsVersions(tessel::cProfileTree& profile);

// Gives the task manager the settings of all profiles below this one, but for those that the user
// has changed: these are stored with the rest of their profiles.
void HandOverProfiles(const tessel::cProfileTree& profile, tessel::ITaskManager& tasks);

// Keeps in the product's own settings what the running product knows better.
qon::result_t FinishProductProfileSettings(tessel::cProfileTree& product,
                                           tessel::ITaskManager& tasks, CopyMode mode);

// The notifications that `running` has, with the upgraded values of those that were there before.
void MergeNumberedEntries(tessel::cNotificationSettings& upgraded,
                          const tessel::cNotificationSettings& running);

}  // namespace bl::upgrade
