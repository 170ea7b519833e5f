// Decides for every object of a list whether the accepted registries vouch for it: a catalogue
// lists its digest, or its signature verifies with one of their keys.
#pragma once

#include "signature/context.h"

namespace navt {

navt_result CheckObjects(Context& context, Node& list, std::uint32_t wanted);

}  // namespace navt
