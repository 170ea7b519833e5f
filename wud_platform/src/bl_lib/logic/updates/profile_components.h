// Which of the updater's components the product's tasks need. Ids and names are in upper case.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "platform/tessel/records/profile.h"
#include "wud_platform/bl/interfaces/updater_filters.h"

namespace bl {

// Only the letters of ASCII change, whatever the language of the user.
std::u16string ToUpperAscii(std::u16string_view text);

struct ProfileComponents {
  std::u16string profile;
  std::vector<std::u16string> ids;  // sorted, none twice
};

// For the profiles from `product` down, in the order of their names. What a profile depends on
// counts as its own, and is listed only with the first profile that leads to it.
std::vector<ProfileComponents> ListProfileComponents(const tessel::cProfileTree& product,
                                                     WhichProfiles which);

}  // namespace bl
