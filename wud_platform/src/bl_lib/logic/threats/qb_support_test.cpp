#include "qb_support.h"

#include <gmock/gmock.h>

#include "platform/testing/clock.h"
#include "platform/testing/threats.h"
#include "wud_platform/bl/product_sync_data.h"
#include "wud_platform/src/bl_lib/testing/fake_scheduler.h"

namespace bl {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;

struct QbSupportTest : ::testing::Test {
  std::pair<std::uint32_t, std::uint32_t> StoredPeriods() {
    product::ThreatStorageSettings settings;
    core.Get<fake::Threats>().GetSettings(settings);
    return {settings.quarantinePeriod, settings.backupPeriod};
  }

  fake::StoppedClock clock;
  TestCore core;
  const qon::objptr_t<FakeScheduler> scheduler =
      core.Provide<IScheduler>(qon::MakeObject<FakeScheduler>(core));
  const qon::objptr_t<QbSupport> support = MakeLogic<QbSupport>(core.Environment());
};

TEST_F(QbSupportTest, CleansTheQuarantineAtTheStartAndEverySixHours) {
  core.Signals().OnStartup(false);
  EXPECT_THAT(core.calls->Take(), ElementsAre("SetSimpleSchedule 0x78a9d0e7 21600 21600"));
  core.Signals().OnPostInstall(PostInstallReason::kInstall);
  EXPECT_THAT(core.calls->Take(), ElementsAre("SynchronizeThreatsWithQB"));
  core.Signals().OnStartupDelayed();
  EXPECT_THAT(core.calls->Take(), ElementsAre("CleanUpQuarantine"));
  EXPECT_EQ(StoredPeriods(), std::pair(30u, 30u));
  clock.Advance(6 * 60 * 60 * 1000);
  EXPECT_THAT(core.calls->Take(), ElementsAre("CleanUpQuarantine"));
  core.Signals().OnScheduledEvent(1);
  EXPECT_THAT(core.calls->Take(), IsEmpty());

  core.Remove<product::IThreatsOperations>();
  core.Signals().OnStartupDelayed();
  EXPECT_THAT(core.calls->Take(), IsEmpty());
}

TEST_F(QbSupportTest, FollowsTheProductsSettings) {
  tessel::cProductSettings old, now;
  now.LimitQuarantineTime = 0;
  {
    ProductSyncDataAccessor data(core.Core(), true);
    auto& state = data.GetData().GetStateData();
    state.Set(&tessel::cBLBaseSettings::LimitQuarantineTime, now.LimitQuarantineTime);
    state.Set(&tessel::cBLBaseSettings::QuarantineDays, now.QuarantineDays);
  }
  core.Signals().OnSettingsChanged(qon::RecordRef(old), qon::RecordRef(now));
  EXPECT_EQ(StoredPeriods(), std::pair(0u, 30u));

  core.Get<fake::Threats>().SetSettings({.quarantinePeriod = 7});
  old = now;
  now.QuarantineDays = 60;  // counts for nothing while there is no limit
  core.Signals().OnSettingsChanged(qon::RecordRef(old), qon::RecordRef(now));
  EXPECT_EQ(StoredPeriods(), std::pair(7u, 0u));
}

}  // namespace
}  // namespace bl
