// What the anti-malware component tells of its work:
//
//   host.Get<fake::DisinfectionEvents>().Fire(&IDisinfectionEvents::OnDetected, context.Get());
//
// threat_context.h makes the contexts.
#pragma once

#include "platform/product/anti_malware.h"
#include "platform/testing/event_source.h"

namespace fake {

using DisinfectionEvents =
    EventSource<product::IDisinfectionEventsSource, product::IDisinfectionEvents>;
using ObjectProcessingEvents =
    EventSource<product::IObjectProcessingEventsSource, product::IObjectProcessingEvents>;
using RollbackEvents = EventSource<product::IRollbackEventsSource, product::IRollbackEvents>;
using AdvancedDisinfectionEvents =
    EventSource<product::IAdvancedDisinfectionEventsSource, product::IAdvancedDisinfectionEvents>;

using SystemWatcherSignal =
    EventSource<product::ISystemWatcherSignalSource, product::ISystemWatcherSignal>;
using PupwareAdvertisingEvents =
    EventSource<product::IPupwareAdvertisingEventsSource, product::IPupwareAdvertisingEvents>;

}  // namespace fake
