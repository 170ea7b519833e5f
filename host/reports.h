#pragma once

#include "platform/qon/service_locator.h"

// Publishes a few reports through the module, as the protection's components do, and prints the
// rows that a reader of the reports database finds when they are written.
qon::result_t ShowReports(qon::IServiceLocator* locator);
