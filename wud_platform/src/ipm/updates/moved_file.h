// Moves files and folders into their places.
#pragma once

#include <string>

#include "qon/result.h"

namespace bl::ipm {

// A file that is there already is replaced.
qon::result_t MoveFileOver(const std::u16string& from, const std::u16string& to);

// A folder that is there already changes places with the new one, in one step. All that is in the
// new one is on the disk by then: an index names it next, and what that names never comes again.
qon::result_t MoveFolderInto(const std::u16string& from, const std::u16string& to);

}  // namespace bl::ipm
