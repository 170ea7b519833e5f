// The product's folders below "C:\\ProgramData", where Windows lets every user make entries.
#pragma once

#include "platform/qon/service_locator.h"
#include "platform/qon/tracer.h"

namespace bl {

// Keeps users from adding anything to those in which only the service makes anything. To be called
// at each start, before any of them is used. Failures are traced: whoever makes entries in one sees
// to it once more.
void SecureOwnFolders(qon::IServiceLocator* locator, qon::ITracer* tracer);

}  // namespace bl
