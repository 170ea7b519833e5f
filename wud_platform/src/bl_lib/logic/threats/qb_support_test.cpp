/*
 * Drives QbSupport through the core's signals with a fake threats component, a fake scheduler and
 * a stopped clock, so that hours and days pass at once. Most checks read the list of calls that
 * the fakes leave in core.calls; Take empties it, so each expectation covers what happened since
 * the one before. The storage outlives Restart, which lets the tests follow values from one run of
 * the logic to the next.
 */
#include "qb_support.h"

#include <gmock/gmock.h>

#include "platform/testing/clock.h"
#include "platform/testing/threats.h"
#include "qon/datetime.h"
#include "wud_platform/bl/product_sync_data.h"
#include "wud_platform/src/bl_lib/logic/settings/persistent_storage.h"
#include "wud_platform/src/bl_lib/settings_takeover.h"
#include "wud_platform/src/bl_lib/testing/fake_scheduler.h"

namespace bl {
namespace {

using ::testing::Contains;
using ::testing::ElementsAre;
using ::testing::IsEmpty;
using ::testing::Not;

struct QbSupportTest : ::testing::Test {
  // Asks the component itself, so it shows what was really written, as a pair of quarantine and
  // backup days.
  std::pair<std::uint32_t, std::uint32_t> StoredPeriods() {
    product::ThreatStorageSettings settings;
    core.Get<fake::Threats>().GetSettings(settings);
    return {settings.quarantinePeriod, settings.backupPeriod};
  }

  void Restart() {
    // The old logic has to go first; otherwise both would be connected to the signals while the
    // new one is built.
    support = nullptr;
    support = MakeLogic<QbSupport>(core.Environment(), storage);
  }

  // Members are built from the top down: the clock stands still before anything reads it, and
  // scheduler and storage are in the core before the logic that uses them.
  fake::StoppedClock clock;
  TestCore core;
  const qon::objptr_t<FakeScheduler> scheduler =
      core.Provide<IScheduler>(qon::MakeObject<FakeScheduler>(core));
  const qon::objptr_t<IPersistentStorage> storage =
      core.Provide<IPersistentStorage>(MakeLogic<PersistentStorage>(core.Environment()));
  qon::objptr_t<QbSupport> support = MakeLogic<QbSupport>(core.Environment(), storage);
};

TEST_F(QbSupportTest, CleansTheQuarantineAtTheStartAndEverySixHours) {
  core.Signals().OnStartup(false);
  EXPECT_THAT(core.calls->Take(), ElementsAre("SetSimpleSchedule 0x78a9d0e7 21600 21600"));
  core.Signals().OnPostInstall(PostInstallReason::kInstall);
  EXPECT_THAT(core.calls->Take(), ElementsAre("SynchronizeThreatsWithQB"));
  core.Signals().OnStartupDelayed();
  EXPECT_THAT(core.calls->Take(), ElementsAre("CleanUpQuarantine"));
  EXPECT_EQ(StoredPeriods(), std::pair(30u, 30u));
  // Advance counts in milliseconds, the schedule in seconds.
  clock.Advance(6 * 60 * 60 * 1000);
  EXPECT_THAT(core.calls->Take(), ElementsAre("CleanUpQuarantine"));
  // Another schedule's id must not start a cleaning.
  core.Signals().OnScheduledEvent(1);
  EXPECT_THAT(core.calls->Take(), IsEmpty());

  // Without the component the step fails while writing the periods and never gets to the cleaning.
  core.Remove<product::IThreatsOperations>();
  core.Signals().OnStartupDelayed();
  EXPECT_THAT(core.calls->Take(), IsEmpty());
}

TEST_F(QbSupportTest, ListsWhatAFormerVersionHadInQuarantineHoweverLate) {
  auto& component = core.Get<fake::Threats>();
  component.Refuse(qon::eNotReady);
  core.Signals().OnPostInstall(PostInstallReason::kUpgrade);
  // Drops the refused first attempt, so that the next check sees the repeated one alone. That one
  // is refused too, and the flag stays set.
  core.calls->Take();
  clock.Advance(1000);
  EXPECT_THAT(core.calls->Take(), ElementsAre("SynchronizeThreatsWithQB"));
  const auto restart = [this] {
    Restart();
    core.Signals().OnStartup(false);
    clock.Advance(1000);
    return core.calls->Take();
  };
  component.Refuse(qon::sOk);
  // The first restart finds the flag, synchronizes and clears it; the second finds nothing due.
  EXPECT_THAT(restart(), Contains("SynchronizeThreatsWithQB"));
  EXPECT_THAT(restart(), Not(Contains("SynchronizeThreatsWithQB")));
}

TEST_F(QbSupportTest, DeletesNothingByLimitsThatAreNotTheUsers) {
  auto& component = core.Get<fake::Threats>();
  component.Refuse(qon::eNotReady);
  core.Signals().OnStartupDelayed();
  core.Signals().OnScheduledEvent(0x78A9D0E7);
  // The refused settings stop both requests before the cleaning. Once they are accepted, a single
  // cleaning answers both.
  EXPECT_THAT(core.calls->Take(), IsEmpty());
  component.Refuse(qon::sOk);
  clock.Advance(10'000);
  EXPECT_THAT(core.calls->Take(), ElementsAre("CleanUpQuarantine"));
  EXPECT_EQ(StoredPeriods(), std::pair(30u, 30u));

  // Those of the former version are still to be taken over.
  const auto due = OpenPersistentValue<std::uint64_t>(storage, "", kDueSettings, 0);
  // The periods can be written now, but the cleaning still waits until this value is back at 0.
  SetPersistentValue(due, std::uint64_t{1});
  core.Signals().OnStartupDelayed();
  EXPECT_THAT(core.calls->Take(), IsEmpty());
  SetPersistentValue(due, std::uint64_t{0});
  clock.Advance(10'000);
  EXPECT_THAT(core.calls->Take(), ElementsAre("CleanUpQuarantine"));
}

TEST_F(QbSupportTest, DeletesNothingWhileTheClockIsAhead) {
  using qon::in_file_time::kDay;
  const auto now = qon::GetCurrentUtcTime();
  core.Signals().OnStartupDelayed();
  EXPECT_THAT(core.calls->Take(), ElementsAre("CleanUpQuarantine"));
  clock.SetTime(now + 400 * kDay);
  // Meets the clock 400 days on, deletes nothing and stores the time, so that the logic built by
  // Restart is not taken in either.
  core.Signals().OnScheduledEvent(0x78A9D0E7);
  Restart();
  core.Signals().OnStartupDelayed();
  EXPECT_THAT(core.calls->Take(), IsEmpty());
  clock.SetTime(now + kDay);
  clock.Advance(2 * 60 * 60 * 1000);
  EXPECT_THAT(core.calls->Take(), ElementsAre("CleanUpQuarantine"));
}

TEST_F(QbSupportTest, FollowsTheProductsSettings) {
  tessel::cProductSettings old, now;
  now.LimitQuarantineTime = 0;
  {
    // The logic reads its periods from this state, while the signal's records only tell it whether
    // they changed. The block ends the accessor before the signal is sent.
    ProductSyncDataAccessor data(core.Core(), true);
    auto& state = data.GetData().GetStateData();
    state.Set(&tessel::cBLBaseSettings::LimitQuarantineTime, now.LimitQuarantineTime);
    state.Set(&tessel::cBLBaseSettings::QuarantineDays, now.QuarantineDays);
  }
  core.Signals().OnSettingsChanged(qon::RecordRef(old), qon::RecordRef(now));
  EXPECT_EQ(StoredPeriods(), std::pair(0u, 30u));

  // A mark that an update would overwrite with 0 and 30; finding 7 and 0 afterwards proves that
  // none took place.
  core.Get<fake::Threats>().SetSettings({.quarantinePeriod = 7});
  old = now;
  now.QuarantineDays = 60;  // counts for nothing while there is no limit
  core.Signals().OnSettingsChanged(qon::RecordRef(old), qon::RecordRef(now));
  EXPECT_EQ(StoredPeriods(), std::pair(7u, 0u));
}

}  // namespace
}  // namespace bl
