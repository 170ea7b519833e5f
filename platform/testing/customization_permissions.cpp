/*
 * Hands out a copy of the list of permissions that a test has set, under a mutex.
 */
#include "platform/testing/customization_permissions.h"

#include "platform/testing/host_service.h"

namespace fake {
namespace {
const HostService<CustomizationPermissions, qon::ICustomizationPermissions> kService;
const HostService<CustomizationEvents, qon::ICustomizationPermissionsEventsSource> kEvents;
}  // namespace

CustomizationPermissions::CustomizationPermissions() = default;
CustomizationPermissions::~CustomizationPermissions() = default;

// Replaces the whole list and tells nobody; a test fires OnPermissionsChanged itself through
// CustomizationEvents.
void CustomizationPermissions::Set(std::vector<qon::CustomizationPermission> permissions) {
  std::scoped_lock lock(m_lock);
  m_permissions = std::move(permissions);
}

qon::result_t CustomizationPermissions::GetPermissions(
    std::vector<qon::CustomizationPermission>& permissions) {
  std::scoped_lock lock(m_lock);
  // Until the first Set this is an empty list, with sOk all the same.
  permissions = m_permissions;
  return qon::sOk;
}

}  // namespace fake
