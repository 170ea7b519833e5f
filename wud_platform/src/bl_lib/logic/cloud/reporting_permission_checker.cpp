#include "reporting_permission_checker.h"

#include <algorithm>

#include "wud_platform/bl/logic_constructor.h"

namespace bl::fe {

using qon::CustomizationPermission;

const LogicConstructor kConstructor =
    Constructs<ReportingPermissionChecker, reporting::IReportsWriter>(0x02F6A87C);

ReportingPermissionChecker::ReportingPermissionChecker(
    LogicEnvironment& environment, const qon::objptr_t<reporting::IReportsWriter>& reports)
    : Logic(environment, "ReportingPermissionChecker") {
  AddConnection(reports->ConnectShouldWriteReport(
      [isPermitted = m_isPermitted](const reporting::ReportTaskInfo&, const qon::RecordRef&) {
        return isPermitted->load();
      }));
  Connect(Signals().OnObjectInitDone, &ReportingPermissionChecker::OnObjectInitDone);
}

result_t ReportingPermissionChecker::OnObjectInitDone() {
  ReadPermissions();
  SubscribeEvents<qon::ICustomizationPermissionsEventsSource>(this);
  return qon::sOk;
}

result_t ReportingPermissionChecker::OnPermissionsChanged() {
  ReadPermissions();
  return qon::sOk;
}

void ReportingPermissionChecker::ReadPermissions() {
  try {
    std::vector<CustomizationPermission> permissions;
    qon::CheckResult(qon::GetInterface<qon::ICustomizationPermissions>(GetServiceLocator())
                         ->GetPermissions(permissions),
                     "logic\\fe_reporting_permission_checker", 53);
    const auto found = std::find_if(permissions.begin(), permissions.end(),
                                    [](const CustomizationPermission& permission) {
                                      return permission.id == CustomizationPermission::kReporting;
                                    });
    if (found != permissions.end()) *m_isPermitted = (found->value & 0xFF) != 0;
  } catch (...) {
    qon::ManageException(Tracer(), 300, "Failed to read customization permissions: ");
  }
}

}  // namespace bl::fe
