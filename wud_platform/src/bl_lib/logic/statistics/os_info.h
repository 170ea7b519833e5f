// The operating system as statistics name it: "7 Home x64 Edition" with "Service Pack 1". The texts
// are read by programs, so that their oddities belong to them.
#pragma once

#include <string>

#include "qon/result.h"

namespace bl {

struct OsInfo {
  std::string name;
  std::string servicePack;  // empty without one
};

// "Unexpected" and empty texts when Windows does not tell its version.
qon::result_t QueryOsInfo(OsInfo& info);

}  // namespace bl
