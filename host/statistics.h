// What leaves the machine, and what the user's consent has to do with it.
#pragma once

#include "platform/testing/host.h"
#include "platform/testing/tessel.h"

// Lets the product's other components tell of a few events, and shows what is sent to the product's
// makers of them: with the user's consent, and without.
qon::result_t ShowStatistics(fake::Host& host, fake::Tessel& tessel);
