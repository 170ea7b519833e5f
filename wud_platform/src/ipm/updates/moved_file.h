// Moves files and folders into their places.
#pragma once

#include <string_view>

#include "qon/result.h"

namespace bl::ipm {

// A file that is there already is replaced: whoever reads, or comes after a crash, finds the old
// one or the new one.
qon::result_t MoveFileOver(std::u16string_view from, std::u16string_view to);

// A folder that is there already changes places with the new one, in one step.
qon::result_t MoveFolderInto(std::u16string_view from, std::u16string_view to);

}  // namespace bl::ipm
