// What the notification centre tells the user, what he does about it, and what is left of it then.
#pragma once

#include "platform/testing/host.h"
#include "platform/testing/task_manager.h"
#include "platform/testing/tessel.h"

// Lets the delayed part of the start happen, for nobody is told of a threat before.
qon::result_t ShowThreat(fake::Host& host, fake::Tessel& tessel);

qon::result_t ShowUpdate(fake::Host& host, fake::TaskManager& tasks);
