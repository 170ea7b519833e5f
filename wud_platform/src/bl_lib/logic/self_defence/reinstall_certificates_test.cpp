#include "reinstall_certificates.h"

#include <gmock/gmock.h>

#include "platform/product/drivers.h"
#include "platform/testing/system_info.h"
#include "wud_platform/src/bl_lib/testing/test_environment.h"

namespace bl {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;

TEST(ReinstallCertificates, ActsOnlyAfterAnUpgradeToWindows10) {
  TestEnvironment host;
  const auto logic = MakeLogic<ReinstallCertificates>(host.Environment());
  host.Get<fake::SystemInfo>().osVersionId = 18;
  host.signals->OnPostOsUpgrade();
  EXPECT_THAT(host.calls->Take(), IsEmpty());
  host.Get<fake::SystemInfo>().osVersionId = 19;
  host.signals->OnPostOsUpgrade();
  EXPECT_THAT(host.calls->Take(), ElementsAre("ReinstallCertificates"));
  host.Remove<product::ICertificatesReinstaller>();
  host.signals->OnPostOsUpgrade();
}

}  // namespace
}  // namespace bl
