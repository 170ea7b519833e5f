/*
 * Pairs each of the six event sources with the interface it implements, one constant apiece, which
 * are set up with the program's other statics, so that no function here has to be called for it.
 */
#include "platform/testing/disinfection_events.h"

#include "platform/testing/host_service.h"

namespace fake {
namespace {
const HostService<DisinfectionEvents, product::IDisinfectionEventsSource> kDisinfection;
const HostService<ObjectProcessingEvents, product::IObjectProcessingEventsSource> kObjects;
const HostService<RollbackEvents, product::IRollbackEventsSource> kRollback;
const HostService<AdvancedDisinfectionEvents, product::IAdvancedDisinfectionEventsSource> kAdvanced;
const HostService<SystemWatcherSignal, product::ISystemWatcherSignalSource> kSystemWatcher;
const HostService<PupwareAdvertisingEvents, product::IPupwareAdvertisingEventsSource> kPupware;
}  // namespace
}  // namespace fake
