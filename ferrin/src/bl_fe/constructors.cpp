/*
 * Lists the components that can be built by class id, each row joining a class, its id and the
 * interfaces that its constructor takes. Constructors hands the whole table out, and the rows
 * themselves hold what is needed to make a component. DelayedStart, for example, is entered under
 * 0x2190401B and needs IAvEngineStartupMonitor, while PersistentStorage needs no interface. A
 * constructor whose parameters change therefore needs its row changed with it.
 */
#include "registration_table.h"
#include "reporting/writer/reports_writer.h"
#include "wud_platform/src/bl_lib/logic/host/thread_pool_logic.h"
#include "wud_platform/src/bl_lib/logic/product_state/product_exit_locker.h"
#include "wud_platform/src/bl_lib/logic/product_state/product_state_watcher.h"
#include "wud_platform/src/bl_lib/logic/product_state/product_states_provider.h"
#include "wud_platform/src/bl_lib/logic/protection/av_engine_startup_monitor.h"
#include "wud_platform/src/bl_lib/logic/protection/delayed_start.h"
#include "wud_platform/src/bl_lib/logic/protection/protection_start_controller.h"
#include "wud_platform/src/bl_lib/logic/protection/protection_state.h"
#include "wud_platform/src/bl_lib/logic/settings/persistent_storage.h"
#include "wud_platform/src/bl_lib/logic/signature/navt_signature_checker_logic.h"
#include "wud_platform/src/bl_lib/logic/threats/threats_state.h"
#include "wud_platform/src/bl_lib/logic/user_interface/ui_load_control.h"
#include "wud_platform/src/bl_lib/logic/user_interface/ui_service_locator_registry.h"
#include "wud_platform/src/bl_lib/logic/user_interface/ui_sessions_provider.h"

namespace bl {
namespace {

// The interfaces that a component needs stand in the order of its constructor's parameters.
const Constructor kConstructors[] = {
    Constructs<AvEngineStartupMonitor>(0x0E784D97),
    Constructs<DelayedStart, IAvEngineStartupMonitor>(0x2190401B),
    Constructs<NavtSignatureCheckerLogic>(0xDE670B41),
    Constructs<PersistentStorage>(0x0D7D3938),
    Constructs<ProductExitLocker>(0x4EC8BA8B),
    Constructs<ProductStatesProvider>(0xE6B8592C),
    Constructs<ProductStateWatcher>(0x08641892),
    Constructs<ProtectionStartController>(0x4E38775D),
    Constructs<ProtectionState, ILegacyEventSink, IProductStates, IProtectionTaskFilter>(
        0x4DDB0CA9),
    Constructs<reporting::ReportsWriter>(0x3F3D3F61),
    Constructs<ThreadPool>(0x792B8838),
    Constructs<ThreatsState, IProductStates>(0x0DD4BC40),
    Constructs<UiLoadControl>(0xAE3DD5CF),
    Constructs<UIServiceLocatorRegistry>(0xAB58ECBF),
    Constructs<UiSessionsProvider>(0x95FAAFDA),
};

}  // namespace

// The span refers to the array without copying it. The array has static storage, so the view does
// not dangle after the return, and its elements are const for the caller.
std::span<const Constructor> Constructors() { return kConstructors; }

}  // namespace bl
