// Brings together what the user and the product have changed in the settings of the host intrusion
// prevention and what a new database says.
#pragma once

#include "platform/qon/tracer.h"
#include "platform/tessel/records/hips_settings.h"
#include "program_places.h"
#include "qon/result.h"

namespace bl::hips {

// `updated` comes as the database has it, and becomes the settings to use. After a failure it is
// good for nothing. Single programs stay where the user has put them: in a group of his own, or in
// another one than earlier databases did. Of a program that those didn't have, the stricter group
// counts; where nobody knows their places, the new ones count.
qon::result_t MergeSettings(qon::ITracer* tracer, const tessel::CHipsSettings& current,
                            tessel::CHipsSettings& updated, const ProgramPlaces& formerPlaces = {});

}  // namespace bl::hips
