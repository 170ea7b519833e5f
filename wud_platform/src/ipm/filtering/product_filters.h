// The facts about the product that filters are compared with.
#pragma once

#include <string_view>

#include "ipm_filter_match.h"

namespace bl::ipm {

// Null for a name that stands for no fact. Names are told apart by their case.
FilterHandler FindProductFilter(std::u16string_view name);

}  // namespace bl::ipm
