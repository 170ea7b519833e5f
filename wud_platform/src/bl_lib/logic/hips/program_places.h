// Where the maker's rules put single programs. A program that stands elsewhere was moved by the
// user.
#pragma once

#include <cstdint>
#include <set>
#include <string>
#include <utility>

#include "platform/tessel/records/hips_settings.h"
#include "qon/result.h"

namespace bl::hips {

// Names of programs, each with the id of the group that it is in.
using ProgramPlaces = std::set<std::pair<std::u16string, std::uint32_t>>;

ProgramPlaces GetProgramPlaces(const tessel::CHipsSettings& settings);
std::size_t CountPlaces(const ProgramPlaces& places, const std::u16string& program);
// What to note once the maker's places are merged. Programs that a database leaves out stay where
// an earlier one has put them, and a later one may have them again. One that was there before the
// maker knew it may stand elsewhere though nobody has moved it: both places are noted, as long as
// it stands there.
ProgramPlaces NotePlaces(const ProgramPlaces& former, const ProgramPlaces& ofMaker,
                         const ProgramPlaces& inForce);

// They are kept in a file: one line for each, "<id> <name>". Nothing for a file that cannot be
// read; damaged lines are left out. Throws while somebody holds the service's: he gives it back.
ProgramPlaces LoadProgramPlaces(const std::u16string& path);
qon::result_t StoreProgramPlaces(const std::u16string& path, const ProgramPlaces& places);

}  // namespace bl::hips
