#include "platform/testing/update_events.h"

#include "platform/testing/host_service.h"

namespace fake {
namespace {
const HostService<UpdateEvents, product::IUpdateProcessEventsSource> kService;
}  // namespace
}  // namespace fake
