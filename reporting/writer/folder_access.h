// Whoever is logged on at the machine may read the reports: the user interface runs under his
// account, and readers of SQLite's files have to write to them, too.
#pragma once

#include <string>

#include "platform/qon/tracer.h"

namespace bl::reporting {

// Also holds for the files that the folder will get.
bool SetFolderAccess(const std::u16string& folder, qon::ITracer* tracer);

}  // namespace bl::reporting
