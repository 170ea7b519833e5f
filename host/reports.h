// What the product remembers of a day's events.
#pragma once

#include "platform/testing/host.h"
#include "platform/testing/task_manager.h"

// Tells the module of a few events, as the product's other components do, and prints what
// a reader of the reports database finds when they are written.
qon::result_t ShowReports(fake::Host& host, fake::TaskManager& tasks);
