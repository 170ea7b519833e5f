// Tells the module that the engine works with all of its databases:
//
//   host.Get<fake::ScanLevelEvents>().Fire(&product::IScanLevelEvents::OnFullScanLevelActivated);
#pragma once

#include "platform/product/scan_engine.h"
#include "platform/testing/event_source.h"

namespace fake {

using ScanLevelEvents = EventSource<product::IScanLevelEventsSource, product::IScanLevelEvents>;

}  // namespace fake
