#pragma once

#include "platform/product/updater_events.h"
#include "platform/testing/event_source.h"

namespace fake {

using UpdateEvents =
    EventSource<product::IUpdateProcessEventsSource, product::IUpdateProcessEvents>;
using ComponentEvents = EventSource<product::IComponentEventsSource, product::IComponentEvents>;

}  // namespace fake
