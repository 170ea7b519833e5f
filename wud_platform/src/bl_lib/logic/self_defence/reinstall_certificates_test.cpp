#include "reinstall_certificates.h"

#include <gmock/gmock.h>

#include "platform/product/drivers.h"
#include "platform/testing/clock.h"
#include "platform/testing/system_info.h"
#include "wud_platform/src/bl_lib/logic/settings/persistent_storage.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;

TEST(ReinstallCertificates, ActsOnceAfterAnUpgradeToWindows10) {
  fake::StoppedClock clock;
  TestCore core;
  const auto storage = MakeLogic<PersistentStorage>(core.Environment());
  auto logic = MakeLogic<ReinstallCertificates>(core.Environment(), storage);
  core.Get<fake::SystemInfo>().osVersionId = 18;
  core.calls->Take();
  core.Signals().OnPostOsUpgrade();
  EXPECT_THAT(core.calls->Take(), IsEmpty());
  core.Get<fake::SystemInfo>().osVersionId = 19;
  core.Signals().OnStartup(false);
  EXPECT_THAT(core.calls->Take(), IsEmpty());
  core.Signals().OnPostOsUpgrade();
  EXPECT_THAT(core.calls->Take(), ElementsAre("ReinstallCertificates"));

  const qon::objptr_t<product::ICertificatesReinstaller> certificates =
      qon::GetInterface<product::ICertificatesReinstaller>(core.Locator());
  for (const bool isRestarted : {false, true}) {
    core.Remove<product::ICertificatesReinstaller>();
    core.Signals().OnPostOsUpgrade();
    if (isRestarted) logic = nullptr;
    core.Register(certificates);
    if (isRestarted) {
      logic = MakeLogic<ReinstallCertificates>(core.Environment(), storage);
      core.Signals().OnStartup(false);
    }
    clock.Advance(1'000);
    EXPECT_THAT(core.calls->Take(), ElementsAre("ReinstallCertificates")) << isRestarted;
  }
}

}  // namespace
}  // namespace bl
