// Brings the settings of the host intrusion prevention in line with the ids that the application
// control gives to programs.
#pragma once

#include "platform/tessel/records/hips_settings.h"
#include "qon/record.h"

namespace bl::upgrade {

// The settings of the parental control, if there are any, follow the changes.
void RepairHipsSettings(tessel::CHipsSettings& settings, qon::RecordRef parentalControl);

}  // namespace bl::upgrade
