// Whoever is logged on at the machine may read the reports: the user interface runs under his
// account, and readers of SQLite's files have to write to them, too. But the folder stays the
// service's: who could move it away would have one that others trust.
#pragma once

#include <string>

#include "platform/qon/tracer.h"
#include "platform/windows/file.h"

namespace bl::reporting {

// For a new folder. Also holds for the files that it will get.
bool SetFolderAccess(const std::u16string& folder, qon::ITracer* tracer);

// Former versions gave more of the folder away, and so may the folders above. Whoever has made it
// before the first start could give himself any right. What its files inherit stays.
void LimitFolderAccess(const windows::File& folder);

}  // namespace bl::reporting
