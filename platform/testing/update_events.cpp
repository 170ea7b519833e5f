/*
 * Offers the two event sources as host services, each under its own source interface.
 */
#include "platform/testing/update_events.h"

#include "platform/testing/host_service.h"

namespace fake {
namespace {
const HostService<UpdateEvents, product::IUpdateProcessEventsSource> kUpdates;
const HostService<ComponentEvents, product::IComponentEventsSource> kComponents;
}  // namespace
}  // namespace fake
