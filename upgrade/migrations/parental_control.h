// Brings the parental control's settings of older versions up to date, and keeps what the user has
// selected of the URL categories that those versions did not know.
#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "platform/tessel/task_manager.h"
#include "qon/record.h"

namespace bl::upgrade {

// Settings of another type, or of a user that cannot be read, are an invalid argument. Before
// version 14 there was no limit on games: users get the one for adults.
void UpgradeParCtlSettings(qon::RecordRef old, qon::anyptr_t& upgraded, std::uint32_t version);

void UpgradeParCtlUrlCategories(tessel::cProfileTree& profiles);

using UrlCategoriesOfUsers = std::map<std::u16string, std::vector<std::uint32_t>>;
void CollectParCtlUrlCategories(UrlCategoriesOfUsers& collected, tessel::cProfileTree& profiles);
void ApplyParCtlUrlCategories(tessel::cProfileTree& profiles,
                              const UrlCategoriesOfUsers& collected);

}  // namespace bl::upgrade
