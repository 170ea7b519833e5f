// What the product is allowed to do; everything, until a test says otherwise:
//
//   host.Get<fake::CustomizationPermissions>().Set({{.id = 1, .value = 0}});
//   host.Get<fake::CustomizationEvents>().Fire(&Events::OnPermissionsChanged);
#pragma once

#include <mutex>

#include "platform/qon/customization_permissions.h"
#include "platform/testing/event_source.h"

namespace fake {

class CustomizationPermissions final : public qon::Object<qon::ICustomizationPermissions> {
 public:
  CustomizationPermissions();
  ~CustomizationPermissions() override;

  void Set(std::vector<qon::CustomizationPermission> permissions);
  qon::result_t GetPermissions(std::vector<qon::CustomizationPermission>& permissions) override;

 private:
  std::mutex m_lock;
  std::vector<qon::CustomizationPermission> m_permissions;
};

using CustomizationEvents =
    EventSource<qon::ICustomizationPermissionsEventsSource, qon::ICustomizationPermissionsEvents>;

}  // namespace fake
