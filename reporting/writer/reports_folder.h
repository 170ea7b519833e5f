// Whoever is logged on may change what is in the folder of the reports, and the folder itself. What
// he leaves there must not lead the service to files elsewhere.
#pragma once

#include <string>

#include "platform/qon/tracer.h"
#include "platform/windows/file.h"

namespace bl::reporting {

bool HasSecondName(const std::u16string& file);

// Whether a database and its log may have some. What is written to such a file is written to
// another one, too.
enum class SecondNames { kOfNone, kOfReports };

// Makes the folder of a database when it isn't there, and removes what else stands in its place and
// in that of the database's files, never what links lead to. To be called before the database is
// opened, emptied or deleted: nobody can put a link in the folder's place while the answer is open.
// Throws when there is no such folder in the end, or while somebody keeps it to himself.
windows::File SecureReportsFolder(const std::u16string& database, qon::ITracer* tracer,
                                  SecondNames allowed = SecondNames::kOfNone);

// The same for whoever comes while the database is in use: throws where that would remove
// something.
windows::File HoldReportsFolder(const std::u16string& database);

}  // namespace bl::reporting
