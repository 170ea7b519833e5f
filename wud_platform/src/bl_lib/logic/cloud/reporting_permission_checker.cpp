#include "reporting_permission_checker.h"

#include <algorithm>

#include "qon/system.h"
#include "wud_platform/bl/logic_constructor.h"

namespace bl::fe {
namespace {

using qon::CustomizationPermission;

constexpr const char* kSource = "logic\\fe_reporting_permission_checker";

}  // namespace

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
  // A service that comes late is asked what it allows when it is there.
  SubscribeEvents<qon::ICustomizationPermissionsEventsSource>(this, nullptr,
                                                              [this] { ReadPermissions(); });
  ReadPermissions();
  return qon::sOk;
}

result_t ReportingPermissionChecker::OnPermissionsChanged() {
  ReadPermissions();
  return qon::sOk;
}

void ReportingPermissionChecker::ReadPermissions() {
  try {
    qon::objptr_t<qon::ICustomizationPermissions> service;
    qon::CheckResult(qon::GetInterface(GetServiceLocator(), service), kSource, 50);
    std::vector<CustomizationPermission> permissions;
    qon::CheckResult(service->GetPermissions(permissions), kSource, 53);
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
