// What those who customize the product allow it to do.
#pragma once

#include <cstdint>
#include <vector>

#include "qon/object.h"

namespace qon {

struct CustomizationPermission {
  static constexpr std::uint32_t kReporting = 1;
  std::uint32_t id = 0;
  // So 0x100 is a no as well, while 0x101 is not.
  std::uint32_t value = 0;  // the low byte counts: 0 for no
};

// An implementer that leaves the method out answers eNotImplemented, and the caller's list stays
// as it was.
struct ICustomizationPermissions : IObject {
  static constexpr InterfaceId iid = 0x76BA4E06;
  virtual result_t GetPermissions(std::vector<CustomizationPermission>& permissions) {
    return eNotImplemented;
  }
};

// The event carries no permissions, so a sink that wants the new ones has to ask GetPermissions
// again.
struct ICustomizationPermissionsEvents : IEvents {
  static constexpr InterfaceId iid = 0xF06DF587;
  virtual result_t OnPermissionsChanged() { return eNotImplemented; }
};
struct ICustomizationPermissionsEventsSource : IObject {
  static constexpr InterfaceId iid = 0xE5D3BE30;
  virtual result_t Subscribe(ICustomizationPermissionsEvents* sink) { return eNotImplemented; }
  virtual result_t Unsubscribe(ICustomizationPermissionsEvents* sink) { return eNotImplemented; }
};

}  // namespace qon
