// The short warnings beside the notification area, as a user interface gets them.
#pragma once

#include "platform/testing/host.h"
#include "platform/testing/task_manager.h"
#include "platform/testing/tessel.h"

// Comes as the first user interface, whose user accepts the licence agreement and switches a guard
// off for a moment, and prints the balloons that it would show.
qon::result_t ShowBalloons(fake::Host& host, fake::Tessel& tessel, fake::TaskManager& tasks);
