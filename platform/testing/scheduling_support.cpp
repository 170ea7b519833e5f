#include "platform/testing/scheduling_support.h"

#include "platform/testing/host_service.h"

namespace fake {
namespace {
const HostService<SchedulingSupport, qon::ISchedulingSupport> kService;
}  // namespace
}  // namespace fake
