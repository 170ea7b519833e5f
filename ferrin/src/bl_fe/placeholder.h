// Stands in the place of a component that is not built yet.
#pragma once

#include "registration_table.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {

LogicFactory::Instance MakePlaceholder(LogicEnvironment& environment, const LogicRow& row);

}  // namespace bl
