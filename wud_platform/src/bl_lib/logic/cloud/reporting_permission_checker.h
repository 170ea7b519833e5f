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
  bool IsReportingPermitted(const reporting::ReportTaskInfo&, qon::RecordRef) {
    return m_isPermitted;
  }
  result_t OnObjectInitDone();
  void ReadPermissions();

  std::atomic<bool> m_isPermitted{true};
};

}  // namespace bl::fe
