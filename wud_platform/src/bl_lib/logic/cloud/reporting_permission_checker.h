// Stops all reports when those who customize the product don't allow them.
#pragma once

#include "platform/qon/customization_permissions.h"
#include "wud_platform/bl/interfaces/reports_writer.h"
#include "wud_platform/bl/logic_base.h"

namespace bl::fe {

class ReportingPermissionChecker final : public Logic<qon::ICustomizationPermissionsEvents> {
 public:
  ReportingPermissionChecker(LogicEnvironment& environment,
                             const qon::objptr_t<reporting::IReportsWriter>& reports);

  result_t OnPermissionsChanged() override;

 private:
  result_t OnObjectInitDone();
  void ReadPermissions();

  // Read before every report, so that its readers share it instead of locking to the component.
  const std::shared_ptr<std::atomic<bool>> m_isPermitted =
      std::make_shared<std::atomic<bool>>(true);
};

}  // namespace bl::fe
