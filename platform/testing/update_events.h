// What the updater tells of its run and of the components that it brings.
#pragma once

#include "platform/product/updater_events.h"
#include "platform/testing/event_source.h"

namespace fake {

using UpdateEvents =
    EventSource<product::IUpdateProcessEventsSource, product::IUpdateProcessEvents>;
using ComponentEvents = EventSource<product::IComponentEventsSource, product::IComponentEvents>;

}  // namespace fake
