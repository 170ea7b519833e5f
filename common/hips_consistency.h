// Makes the settings of the host intrusion prevention fit together again: trees whose nodes know
// their parents and have ids of their own, and rules about nothing but what is in the trees.
#pragma once

#include "platform/tessel/records/hips_settings.h"

namespace bl {

// Whether anything had to be changed.
bool FixHipsSettingsConsistency(tessel::CHipsSettings& settings);

}  // namespace bl
