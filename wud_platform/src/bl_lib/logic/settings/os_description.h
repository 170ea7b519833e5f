// The operating system as statistics and support pages know it: "Microsoft Windows 7 6.1.7601
// Service Pack 1 Build 7601".
#pragma once

#include <string>

#include "qon/object.h"

namespace bl {

qon::result_t DescribeOs(std::u16string& description);

}  // namespace bl
