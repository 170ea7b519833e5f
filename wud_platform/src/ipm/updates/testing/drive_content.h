// Everything on the drives of a test, to be compared with what was there before.
#pragma once

#include <map>
#include <string>

#include "platform/testing/drive_root.h"

namespace bl::ipm {

// Paths below the root of the drives, with "/" between the names, and what the files hold. Links
// have what they lead to; folders end with "/".
using DriveContent = std::map<std::string, std::string>;
DriveContent GetDriveContent(const fake::DriveRoot& drives);

}  // namespace bl::ipm
