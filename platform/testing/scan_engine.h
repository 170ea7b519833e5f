#pragma once

#include "platform/product/scan_engine.h"
#include "platform/testing/event_source.h"

namespace fake {

using ScanLevelEvents = EventSource<product::IScanLevelEventsSource, product::IScanLevelEvents>;

}  // namespace fake
