// The way of a crash to the product's makers.
#pragma once

#include "platform/testing/host.h"
#include "platform/testing/tessel.h"

// Leaves the files of a crash, and shows who hears of it and what reaches the product's makers once
// the user agrees.
qon::result_t ShowCrash(fake::Host& host, fake::Tessel& tessel);
