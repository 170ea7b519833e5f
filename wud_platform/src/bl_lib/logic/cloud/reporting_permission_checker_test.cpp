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

TEST(ReportingPermissionChecker, AsksAServiceThatComesLate) {
  TestCore core;
  auto& permissions = core.Get<fake::CustomizationPermissions>();
  auto& events = core.Get<fake::CustomizationEvents>();
  core.Remove<qon::ICustomizationPermissions>();
  core.Remove<qon::ICustomizationPermissionsEventsSource>();
  const auto reports = qon::MakeObject<Reports>();
  const auto checker = MakeLogic<ReportingPermissionChecker>(core.Environment(), reports);
  core.Signals().OnObjectInitDone();
  EXPECT_TRUE(reports->isWritten({}, {}));

  permissions.Set({{1, 0}});
  core.Register<qon::ICustomizationPermissions>(&permissions);
  core.Register<qon::ICustomizationPermissionsEventsSource>(&events);
  core.Signals().OnStartupDelayed();
  EXPECT_FALSE(reports->isWritten({}, {}));
  permissions.Set({{1, 1}});
  events.Fire(&qon::ICustomizationPermissionsEvents::OnPermissionsChanged);
  EXPECT_TRUE(reports->isWritten({}, {}));
}

}  // namespace
}  // namespace bl::fe
