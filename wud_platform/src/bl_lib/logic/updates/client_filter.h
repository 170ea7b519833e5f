// The text by which the update servers choose what this installation gets: the product and its
// version, its languages, the version of Windows and the kind of processor.
#pragma once

#include <string>

#include "wud_platform/bl/logic_accessories.h"

namespace bl {

std::u16string MakeClientFilter(const LogicAccessories& product, qon::ITracer* tracer);

}  // namespace bl
