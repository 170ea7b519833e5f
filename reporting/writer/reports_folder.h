// The folder of the reports. Whoever is logged on may read what is in it: the user interface runs
// under his account. Only the service writes, creates, deletes and renames anything there. Until
// now he could, if a former version has made the folder, or he himself before the first start: what
// he has left must not lead the service to files elsewhere.
#pragma once

#include <string>

#include "common/system_owned.h"
#include "platform/qon/tracer.h"
#include "platform/windows/file.h"

namespace bl::reporting {

// Whether others could change the files of a database until now, or one of them has a second name.
// To be asked before that ends: nothing tells of it afterwards.
bool CouldOthersWrite(const std::u16string& database);

// Makes the folder of a database when it isn't there, and removes what else stands in its place and
// in that of the database's files, never what links lead to. From then on only the service changes
// anything there. To be called before the database is opened. Throws when there is no such folder
// in the end.
windows::File SecureReportsFolder(const std::u16string& database, qon::ITracer* tracer);

// Whether somebody has opened them for that while he could. To be asked before the service does.
bool CanOthersStillWrite(const std::u16string& database);

}  // namespace bl::reporting
