// Prepares the product's profiles for old settings: every user whom these know gets settings of his
// own, and backups of profiles are found again.
#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "platform/tessel/task_manager.h"
#include "upgrade/upgrade_context.h"

namespace bl::upgrade {

// The names of profiles that are backups of others.
result_t FindBackupProfiles(IUpgradeContext& settings, std::vector<std::u16string>& names);

// Give users default settings in the profile if they have none there yet. 3 when there is nothing
// to do: the profile keeps no settings for users, nobody has had any that would tell their type, or
// the old settings know none.
result_t CreateDefaultUserSettings(std::u16string_view profile,
                                   const std::vector<std::u16string>& users,
                                   tessel::cProfileTree& profiles);
result_t CreateDefaultUserSettingsForAccounts(std::u16string_view profile,
                                              tessel::cProfileTree& profiles);
result_t CreateDefaultUserSettingsFromContext(std::u16string_view profile,
                                              IUpgradeContext& settings,
                                              tessel::cProfileTree& profiles);

// The profiles as settings that the upgrade writes to.
result_t CreateProfileContext(std::shared_ptr<IUpgradeContext>& context,
                              tessel::cProfileTree& profiles);

}  // namespace bl::upgrade
