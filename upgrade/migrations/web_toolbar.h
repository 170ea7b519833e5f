// Brings the web toolbar's settings of older versions up to date. URL categories were a mask once
// and have been split up since; the parental control selects from the same ones.
#pragma once

#include <cstdint>
#include <vector>

#include "platform/tessel/task_manager.h"
#include "qon/record.h"

namespace bl::upgrade {

// Older settings become new ones in `upgraded`; it stays as it is for any other.
void UpgradeWebToolBarSettings(qon::RecordRef old, qon::anyptr_t& upgraded, std::uint32_t version);

void UpgradeWebToolBarUrlCategories(tessel::cProfileTree& profiles);
// Of the current settings; all others are an invalid argument.
void UpgradeUrlCategories(qon::RecordRef settings);

// Category n was bit n - 1.
std::vector<std::uint32_t> ListUrlCategories(std::uint64_t mask);
// What the categories are called now: each of them once, in the order in which they first occur.
void ExpandUrlCategories(std::vector<std::uint32_t>& categories);

}  // namespace bl::upgrade
