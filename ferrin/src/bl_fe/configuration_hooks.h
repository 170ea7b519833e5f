// How this product tunes generic components: each is called with a component of its class right
// after the component was made. An exception fails the creation.
#pragma once

#include "registration_table.h"
#include "wud_platform/bl/logic_constructor.h"

namespace bl {

class BlCore;

struct ConfigurationHook {
  qon::ClassId clsid;
  void (*configure)(qon::IObject& component, BlCore& core);
  InterfaceDefault interface;  // that the hook calls
};
std::span<const ConfigurationHook> ConfigurationHooks();

// Runs the component's hook, if it has one.
void Configure(qon::ClassId clsid, qon::IObject& component, BlCore* core);

}  // namespace bl
