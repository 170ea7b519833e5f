// What the upgrade does with the task profiles when their settings are up to date: they are found
// by name, and the running product gets them.
#pragma once

#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "platform/tessel/task_manager.h"
#include "qon/record.h"

namespace bl::upgrade {

// The profile itself, its children, then what is below each of them in turn. The case of a name
// doesn't matter; an empty one stands for any profile.
tessel::cProfileTree* FindProfile(tessel::cProfileTree& tree, std::u16string_view name);
// Empty without such a profile, or when it has no settings.
qon::RecordRef FindProfileSettings(tessel::cProfileTree& tree, std::u16string_view name);

// All store what they can, and answer the first refusal.
//
// Of the profiles below the given one only those with these names; what is below another one stays
// as the task manager has it, too.
qon::result_t SetProfileConfigs(tessel::ITaskManager& tasks, const tessel::cProfileTree& profile,
                                const std::set<std::u16string>& names);
qon::result_t SetProfileSchedules(tessel::ITaskManager& tasks, const tessel::cProfileTree& profile);

struct ServiceSettings {
  std::u16string service;
  qon::anyptr_t settings;
};
using ServiceNames = std::set<std::u16string>;
// Adds those that have taken their settings to `stored`.
qon::result_t SetQonServicesSettings(const std::vector<ServiceSettings>& services,
                                     const std::vector<std::u16string>& leaveOut,
                                     ServiceNames* stored = nullptr);

}  // namespace bl::upgrade
