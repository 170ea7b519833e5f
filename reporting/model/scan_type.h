// What a scan is to the reader of reports.
#pragma once

#include <string>

#include "reporting/model/records/antimalware.h"

namespace bl::reporting {

// Throws std::logic_error for a task that is no scan.
ODSScanTypeEnum OdsScanTypeOfTaskName(const std::u16string& taskName);

}  // namespace bl::reporting
