// Brings the settings of the host intrusion prevention in line with the ids that the application
// control gives to programs.
#pragma once

#include "platform/tessel/records/hips_settings.h"
#include "platform/tessel/records/profile.h"
#include "qon/record.h"

namespace bl::upgrade {

// Gives the programs and the rules for them those ids; programs that the application control
// doesn't know are left out. "False" without an application control; after a failure nothing has
// changed.
qon::result_t TakeAppIdsFromProcmon(tessel::CHipsSettings& settings);

// Whether the programs have those ids, as far as the application control tells.
bool HasAppIdsOfProcmon(tessel::CHipsSettings& settings);

// The same for settings in use, which the application control takes for its own from then on. The
// settings of the parental control, if there are any, follow the changes.
void RepairHipsSettings(tessel::CHipsSettings& settings, qon::RecordRef parentalControl);

// The same for the settings in a tree of profiles, if there are any.
void CoordinateAppIdsWithProcmonForProfiles(tessel::cProfileTree& profiles);
// Brings them up to date with the database.
void CustomizeHipsSettings(tessel::cProfileTree& profiles);

}  // namespace bl::upgrade
