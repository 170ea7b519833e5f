// A full dump of the user interface can only be read with the .NET runtime that it ran on: with
// such a dump go that runtime's libraries for debuggers and a description of the runtime itself.
#pragma once

#include "report_files.h"

namespace bl {

// Among the files that are to be sent.
bool HasFullDumpOfUserInterface(const ReportFiles& files);
// Writes the description into the folder and adds what is there to the files. Failures are traced.
void CollectClrInformation(const std::u16string& traceFolder, ReportFiles& files,
                           qon::ITracer* tracer);

}  // namespace bl
