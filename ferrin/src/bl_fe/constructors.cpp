#include "registration_table.h"
#include "wud_platform/src/bl_lib/logic/host/thread_pool_logic.h"
#include "wud_platform/src/bl_lib/logic/product_state/product_exit_locker.h"
#include "wud_platform/src/bl_lib/logic/product_state/product_state_watcher.h"
#include "wud_platform/src/bl_lib/logic/product_state/product_states_provider.h"
#include "wud_platform/src/bl_lib/logic/protection/av_engine_startup_monitor.h"
#include "wud_platform/src/bl_lib/logic/settings/persistent_storage.h"

namespace bl {
namespace {

// The interfaces that a component needs stand in the order of its constructor's parameters.
const Constructor kConstructors[] = {
    Constructs<AvEngineStartupMonitor>(0x0E784D97),
    Constructs<PersistentStorage>(0x0D7D3938),
    Constructs<ProductExitLocker>(0x4EC8BA8B),
    Constructs<ProductStatesProvider>(0xE6B8592C),
    Constructs<ProductStateWatcher>(0x08641892),
    Constructs<ThreadPool>(0x792B8838),
};

}  // namespace

std::span<const Constructor> Constructors() { return kConstructors; }

}  // namespace bl
