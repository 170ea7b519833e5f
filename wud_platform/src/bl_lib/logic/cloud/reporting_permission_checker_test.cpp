#include "reporting_permission_checker.h"

#include <gtest/gtest.h>

#include "platform/testing/customization_permissions.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl::fe {
namespace {

struct Reports final : qon::Object<reporting::IReportsWriter> {
  Connection ConnectShouldWriteReport(ShouldWriteReport predicate) override {
    return isWritten.Connect(std::move(predicate));
  }
  Signal<bool(const reporting::ReportTaskInfo&, qon::RecordRef), AllTrue> isWritten;
};

TEST(ReportingPermissionChecker, FollowsTheFirstPermissionForReports) {
  TestCore core;
  const auto reports = qon::MakeObject<Reports>();
  const auto checker = MakeLogic<ReportingPermissionChecker>(core.Environment(), reports);
  core.Signals().OnObjectInitDone();
  EXPECT_TRUE(reports->isWritten({}, {}));
  const struct {
    std::vector<qon::CustomizationPermission> permissions;
    bool isPermitted;
  } cases[] = {
      {{{2, 0}}, true}, {{{1, 0}, {1, 1}}, false}, {{}, false},
      {{{1, 1}}, true}, {{{1, 0x100}}, false},
  };
  for (const auto& [permissions, isPermitted] : cases) {
    core.Get<fake::CustomizationPermissions>().Set(permissions);
    core.Get<fake::CustomizationEvents>().Fire(
        &qon::ICustomizationPermissionsEvents::OnPermissionsChanged);
    EXPECT_EQ(reports->isWritten({}, {}), isPermitted);
  }
}

}  // namespace
}  // namespace bl::fe
