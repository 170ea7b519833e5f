// Brings the settings of the host intrusion prevention in line with the ids that the application
// control gives to programs.
#pragma once

#include <string>
#include <vector>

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

// The same for settings in use, which the application control takes for its own from then on. When
// ids differ, it forgets what it knows of programs, unless it has just done so. The settings of the
// parental control, if there are any, follow the changes. "False" when nothing has changed.
enum class Forget { kIfIdsDiffer, kNothing };
qon::result_t RepairHipsSettings(tessel::CHipsSettings& settings, qon::RecordRef parentalControl,
                                 Forget forget = Forget::kIfIdsDiffer);

// The parental control knows programs by their ids alone. One that stands for several others has no
// name here: its id stays.
struct NamedProgram {
  static constexpr qon::SerialId serid = 0;
  std::uint64_t id = 0;
  std::u16string name;
  QON_FIELDS(NamedProgram, id, name)
  friend bool operator==(const NamedProgram&, const NamedProgram&) = default;
};
using NamedPrograms = std::vector<NamedProgram>;

// Those that it limits, as far as they were known before or the settings have them.
NamedPrograms NameLimitedPrograms(qon::RecordRef parentalControl, tessel::CHipsSettings& settings,
                                  const NamedPrograms& known);
// Gives them the ids that the application control has for their names. "False" when nothing
// changes; after a failure nothing has.
qon::result_t TakeAppIdsFromProcmon(NamedPrograms& limited, qon::RecordRef parentalControl);

// The same for the settings in a tree of profiles, if there are any.
void CoordinateAppIdsWithProcmonForProfiles(tessel::cProfileTree& profiles);
// Brings them up to date with the database.
void CustomizeHipsSettings(tessel::cProfileTree& profiles);

}  // namespace bl::upgrade
