/*
 * Gives generic components the values that this product wants. Configure compares the class id
 * with a constant table, and a matching row's function casts the component to its interface and
 * passes it to the ConfigureInterface overload for that type. The overload is picked at compile
 * time, the row at run time. No state is kept between calls, so a new component needs just an
 * overload and a row.
 */
#include "configuration_hooks.h"

#include "platform/tessel/task_names.h"
#include "wud_platform/bl/bl_core.h"
#include "wud_platform/bl/interfaces/alert_decider.h"
#include "wud_platform/bl/interfaces/auto_update.h"
#include "wud_platform/bl/interfaces/cost_aware_networking.h"
#include "wud_platform/bl/interfaces/driver_names_setter.h"
#include "wud_platform/bl/interfaces/fix_profile_names.h"
#include "wud_platform/bl/interfaces/password_areas_registration.h"
#include "wud_platform/bl/interfaces/reboot_manager.h"
#include "wud_platform/bl/interfaces/scan_task_state_provider_setup.h"
#include "wud_platform/bl/interfaces/virtual_and_secured_keyboard.h"

namespace bl {
namespace {

void ConfigureInterface(IFixProfileNames& names, BlCore&) {
  names.AddProfileNames({"Hips",
                         "NYQ",
                         "HipsTask",
                         "Protection",
                         "RollbackUpdate",
                         "RollbackPatch",
                         "Updater",
                         "WebNetStat",
                         "NetDetails",
                         "AppCat",
                         "CfResponseProvider",
                         "cfDeterministicAntiMalware",
                         "FinanceUrlCategorizer",
                         "CfTesselAdapter",
                         "DeterministicAntiPhishing",
                         "NYQ_client",
                         "LocalizationManager",
                         "VirtualKeyboard",
                         "Orvik",
                         "Inventory_Scan",
                         "ApplicationInvestigatorTask"});
}

void ConfigureInterface(ICostAwareNetworking& networking, BlCore&) {
  // Names the pair of updater and scheduled launch only; updates launched in another way are not
  // covered by this entry.
  networking.SetSuppressedTaskTypes({{tessel::task_type::kUpdater, TaskLaunch::kScheduled}});
}

void ConfigureInterface(IVirtualAndSecuredKeyboard& keyboard, BlCore&) {
  keyboard.SetDefaults(false, true);
}

// The first to decide is the one that is registered first.
void ConfigureInterface(IShouldShowAlert& alerts, BlCore& core) {
  // Active disinfection therefore decides before the general decider; swapping the two lines would
  // swap their precedence.
  alerts.RegisterDecider(core.GetService<IActiveDisinfectionAlertDecider>());
  alerts.RegisterDecider(core.GetService<IAlertDecider>());
}

void ConfigureInterface(IScanTaskStateProviderSetup& scans, BlCore&) {
  scans.AddScanTaskProfileName(tessel::profile::kQuickScan);
  scans.SuppressBalloonClass(4);
}

void ConfigureInterface(IPasswordAreasRegistration& password, BlCore&) {
  password.RegisterArea("Exit", "AskWhenExitApp");
  password.RegisterArea("Settings", "AskWhenSaveSetting");
  password.RegisterArea("Uninstall", "AskOnUninstall");
}

void ConfigureInterface(IAutoUpdate& update, BlCore&) { update.SetReducedBasesHandling(false); }

void ConfigureInterface(IRebootManager& reboots, BlCore&) {
  reboots.SetRebootMarkName("VOPInstallRebootPending");
}

void ConfigureInterface(IDriverNamesSetter& drivers, BlCore&) {
  drivers.SetDriverNames(u"varnfe", u"zt1fe");
}

// All rows share one signature, so that hooks for different interfaces fit into one array.
struct ConfigurationHook {
  qon::ClassId clsid;
  void (*configure)(qon::IObject& component, BlCore& core);
};

// An overload in this unnamed namespace must stand above this template: argument-dependent lookup
// at the instantiation would not find one declared later.
template <class I>
ConfigurationHook Configures(qon::ClassId clsid) {
  // Captures nothing, as only such a lambda converts to the plain function pointer of the hook.
  const auto configure = [](qon::IObject& component, BlCore& core) {
    ConfigureInterface(*qon::query_interface_cast<I>(&component), core);
  };
  return {clsid, configure};
}

// The component of each class id must offer the interface beside it, since the hook casts to it.
const ConfigurationHook kHooks[] = {
    Configures<IFixProfileNames>(0xC5C22A44),
    Configures<ICostAwareNetworking>(0xF843FA8E),
    Configures<IVirtualAndSecuredKeyboard>(0x263C3E56),
    Configures<IShouldShowAlert>(0x5D673CCD),
    Configures<IScanTaskStateProviderSetup>(0x7F4BFF0D),
    Configures<IPasswordAreasRegistration>(0x23A2B984),
    Configures<IAutoUpdate>(0x288A7440),
    Configures<IRebootManager>(0xA128D98C),
    Configures<IDriverNamesSetter>(0xDA4EC206),
};

}  // namespace

void Configure(qon::ClassId clsid, qon::IObject& component, BlCore* core) {
  // A class without a row is left as it is, and without a core no hook runs even if the id
  // matches. For 0xA128D98C the reboot manager's row matches and sets the mark name.
  for (const ConfigurationHook& hook : kHooks) {
    if (hook.clsid == clsid && core) hook.configure(component, *core);
  }
}

}  // namespace bl
