// What the user has set, as far as old settings that come late would replace it: to tell later
// which profiles and services he has changed.
//
// One key for each of them, with digests. Whoever changes such settings for the product, as its
// databases bring programs and rules, lets the description follow.
#pragma once

#include <set>
#include <string>

#include "platform/tessel/registry.h"
#include "platform/tessel/task_manager.h"
#include "qon/record.h"

namespace bl {

using SettingsNames = std::set<std::u16string>;

// Fails while somebody refuses to tell.
qon::result_t DescribeSettings(tessel::ITaskManager& tasks, tessel::RegistryKey& described);
void DescribeSettings(std::u16string_view name, qon::RecordRef settings,
                      tessel::RegistryKey& described);
// The product has made the one out of the other: what the user had not changed by then, he has not
// changed now.
void FollowChange(const tessel::RegistryKey& before, const tessel::RegistryKey& after,
                  tessel::RegistryKey& described);

SettingsNames FindChanges(const tessel::RegistryKey& before, const tessel::RegistryKey& now);

}  // namespace bl
