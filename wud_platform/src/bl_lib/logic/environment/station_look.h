// Sessions tell only of changes, and old versions of Windows not even what is now: this looks.
#pragma once

#include "platform/qon/service_locator.h"
#include "platform/qon/tracer.h"

namespace bl {

// From Windows 7 on. Before, a service sees nobody who has a session of his own.
bool DoSessionsTellTheirState();

// Whether nobody works at the machine now, as Windows tells it. Throws when Windows doesn't.
bool LooksLocked(qon::IServiceLocator* locator, qon::ITracer* tracer);

}  // namespace bl
