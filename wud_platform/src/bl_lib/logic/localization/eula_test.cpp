/*
 * Runs Eula with the real persistent storage and product states over a fake machine, disk, clock
 * and scheduler. Restart builds storage and Eula anew, which shows whether the flag was really
 * written and not just remembered. The tests cover repeated acceptance, stores that fail, and the
 * periodic check, with the number of announcements as the main measure.
 */
#include "eula.h"

#include <gmock/gmock.h>

#include "platform/tessel/messages.h"
#include "platform/tessel/records/statistics.h"
#include "platform/testing/clock.h"
#include "platform/testing/drive_root.h"
#include "platform/testing/event_log.h"
#include "platform/testing/full_disk.h"
#include "platform/testing/machine.h"
#include "platform/windows/last_error.h"
#include "wud_platform/src/bl_lib/logic/product_state/product_states_provider.h"
#include "wud_platform/src/bl_lib/logic/settings/persistent_storage.h"
#include "wud_platform/src/bl_lib/testing/fake_balloon_queue.h"
#include "wud_platform/src/bl_lib/testing/fake_scheduler.h"

namespace bl {
namespace {

using ::testing::ElementsAre;

// Joins the reported items into one text, so a second report would show as a doubled name.
struct Reporter final : qon::Object<INotificationReporter> {
  result_t ReportNotification(const std::string& item) override {
    return reports += item, qon::sOk;
  }
  std::string reports;
};

class EulaTest : public ::testing::Test {
 protected:
  EulaTest() {
    // The scheduler has to be in place before an Eula is asked to set up its check.
    core.Provide<IScheduler>(qon::MakeObject<FakeScheduler>(core));
    core.Signals().OnEulaAccepted.Connect([this] { ++announcements; });
    Restart();
  }
  void Restart() {
    // The old object is let go first, so that it does not answer signals and balloon questions
    // beside the new one.
    eula = nullptr;
    storage = MakeLogic<PersistentStorage>(core.Environment());
    eula = MakeLogic<Eula>(core.Environment(), reporter, storage, balloons, states);
  }

  fake::DriveRoot drives;
  fake::Machine machine;
  fake::StoppedClock clock;
  TestCore core;
  const qon::objptr_t<Reporter> reporter = qon::MakeObject<Reporter>();
  const qon::objptr_t<FakeBalloonQueue> balloons = qon::MakeObject<FakeBalloonQueue>(core.calls);
  const qon::objptr_t<ProductStatesProvider> states =
      MakeLogic<ProductStatesProvider>(core.Environment());
  qon::objptr_t<IPersistentStorage> storage;
  qon::objptr_t<Eula> eula;
  int announcements = 0;
};

TEST_F(EulaTest, IsAcceptedOnceAndForGood) {
  // True means that the balloon is suppressed.
  EXPECT_TRUE(balloons->deciders({}, std::nullopt));
  core.Signals().OnStartup(true);
  EXPECT_EQ(eula->Accept(), qon::sOk);
  // The second call changes nothing, and the counts below stay at one announcement and one balloon
  // message.
  EXPECT_EQ(eula->Accept(), qon::sFalse);
  EXPECT_EQ(eula->AcceptSilently(), qon::sOk);
  EXPECT_EQ(announcements, 1);
  EXPECT_EQ(core.tessel.Messages(tessel::kBalloonClass).size(), 1u);
  EXPECT_FALSE(balloons->deciders({}, std::nullopt));
  // The second Accept leaves no line, while the silent one does although the flag was set already.
  EXPECT_THAT(fake::EventTexts(),
              ElementsAre(u"Current EULA acceptance: NOT ACCEPTED",
                          u"Change of EULA acceptance in product: ACCEPTED",
                          u"Change of EULA acceptance in product (silently): ACCEPTED"));
  // From here on the flag can come only from what was stored.
  Restart();
  bool isAccepted = false;
  EXPECT_EQ(eula->IsAccepted(isAccepted), qon::sOk);
  EXPECT_TRUE(isAccepted);
  tessel::cBLBaseStatistics statistics;
  core.Signals().CollectStatistics(statistics);
  EXPECT_EQ(statistics.agreementAccepted, 1u);
}

TEST_F(EulaTest, AnnouncesNothingThatCannotBeStored) {
  machine->registryErrors[u"HKEY_LOCAL_MACHINE\\Software"] = windows::ERROR_ACCESS_DENIED;
  // The storage is built again so that it meets the registry error from its start.
  Restart();
  EXPECT_LT(eula->Accept(), 0);
  EXPECT_EQ(announcements, 0);
}

TEST_F(EulaTest, AnnouncesWhatIsAcceptedAtTheSecondTry) {
  {
    // The disk is full until the end of this block.
    const fake::FullDisk disk;
    EXPECT_LT(eula->Accept(), 0);
    EXPECT_LT(eula->AcceptSilently(), 0);
    // The failed attempts must not have set the flag in memory either.
    EXPECT_TRUE(balloons->deciders({}, std::nullopt));
  }
  // An hour passes and the pending tasks finish, and still no late announcement comes.
  clock.Advance(3'600'000);
  core.WaitForTasks();
  EXPECT_EQ(announcements, 0);
  EXPECT_EQ(eula->Accept(), qon::sOk);
  EXPECT_EQ(announcements, 1);
}

TEST_F(EulaTest, IsAskedForEveryHourUntilItIsAccepted) {
  core.Signals().OnGuiReady(1);
  // Must not add a second check or move the first one.
  core.Signals().OnGuiReady(1);
  // One second past the first check at 3630 seconds. The product state has no such item yet, so
  // the report stays empty.
  clock.Advance(3'631'000);
  EXPECT_EQ(reporter->reports, "");
  ProductStateWriterGuard(states.Get())->AddItem("ProductNoEula", NotifyNone);
  // The clock now stands at 7231 seconds, just past the second check at 7230.
  clock.Advance(3'600'000);
  EXPECT_EQ(reporter->reports, "ProductNoEula");
  eula->Accept();
  // Two more periods would add two more reports if Accept had not deleted the schedule.
  clock.Advance(7'200'000);
  EXPECT_EQ(reporter->reports, "ProductNoEula");
}

}  // namespace
}  // namespace bl
