#pragma once

#include "platform/testing/host.h"
#include "platform/testing/tessel.h"

// Lets the delayed part of the start happen, has a threat found, prints what a user interface would
// list then, and has the threat treated.
qon::result_t ShowNotifications(fake::Host& host, fake::Tessel& tessel);
