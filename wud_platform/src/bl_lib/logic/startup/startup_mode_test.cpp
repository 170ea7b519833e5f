/*
 * Drives the logic with signals on a stopped clock, and looks at what reaches the service control,
 * the product's states and the offline control. ModesAfter and HipsCalls take out what has been
 * recorded, so each check sees what has happened since the one before. Items shows the present
 * list and changes nothing.
 */
#include "startup_mode.h"

#include <gmock/gmock.h>

#include "platform/product/application_control.h"
#include "platform/qon/service_hooks.h"
#include "platform/testing/clock.h"
#include "wud_platform/bl/product_sync_data.h"
#include "wud_platform/src/bl_lib/logic/product_state/product_states_provider.h"
#include "wud_platform/src/bl_lib/testing/fake_scheduler.h"

namespace bl {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;

struct ServiceControl final : qon::Object<qon::IServiceControl> {
  result_t SetAutostart(bool on) override {
    // Taken out before it is called, so it runs during one update and not again in the next.
    if (const auto call = std::exchange(onCall, nullptr)) call();
    // The mode is recorded even when result is an error, so failed attempts can be counted.
    return modes.push_back(on), result;
  }
  std::function<void()> onCall;
  std::vector<bool> modes;
  result_t result = qon::sOk;
};

class StartupModeTest : public ::testing::Test {
 protected:
  StartupModeTest() {
    core.Provide<IScheduler>(qon::MakeObject<FakeScheduler>(core));
    core.Register<qon::IServiceControl>(control);
    mode = MakeLogic<StartupMode>(core.Environment(), states);
  }
  void Change(bool autoStart) {
    tessel::cProductSettings old, now;
    old.EnableAutostart = !autoStart;
    now.EnableAutostart = autoStart;
    // The stored setting is changed before the signal, because the update reads it from there. The
    // two records only tell the logic that something has changed.
    ProductSyncDataAccessor(core.Core(), true)
        .GetData()
        .GetStateData()
        .Set(&tessel::cBLBaseSettings::EnableAutostart, autoStart);
    core.Signals().OnSettingsChanged(qon::RecordRef(old), qon::RecordRef(now));
  }
  std::vector<bool> ModesAfter(std::uint64_t seconds) {
    // The clock counts in milliseconds.
    clock.Advance(seconds * 1000);
    return std::exchange(control->modes, {});
  }
  std::vector<std::string> Items() {
    std::vector<std::string> items;
    states->GetItems(items);
    return items;
  }
  std::vector<std::string> HipsCalls() {
    auto calls = core.calls->Take();
    std::erase_if(calls, [](const std::string& c) { return !c.starts_with("SetOfflineControl"); });
    return calls;
  }

  // Declared first, so that time already stands still when the core and its scheduler are made.
  fake::StoppedClock clock;
  TestCore core;
  const qon::objptr_t<ServiceControl> control = qon::MakeObject<ServiceControl>();
  const qon::objptr_t<IProductStates> states = MakeLogic<ProductStatesProvider>(core.Environment());
  qon::objptr_t<StartupMode> mode;
};

TEST_F(StartupModeTest, UpdatesOnceAfterTheStart) {
  core.Signals().OnStartup(false);
  // The update is due at 120 seconds: nothing at 119, one call by 121. It succeeds, so the
  // schedule is gone and the stop has nothing left to do.
  EXPECT_THAT(ModesAfter(119), IsEmpty());
  EXPECT_THAT(ModesAfter(2), ElementsAre(true));
  EXPECT_THAT(ModesAfter(600), IsEmpty());
  core.Signals().OnStop();
  EXPECT_THAT(ModesAfter(0), IsEmpty());
}

TEST_F(StartupModeTest, AsksAgainUntilTheLastMoment) {
  control->result = qon::eNotReady;
  core.Signals().OnStartup(false);
  EXPECT_THAT(ModesAfter(121), ElementsAre(true));
  // From 121 to 241 seconds the retries at 180 and 240 fall due. The stop then asks once more and
  // ends the schedule, so ten more minutes add nothing.
  EXPECT_THAT(ModesAfter(120), ElementsAre(true, true));
  core.Signals().OnStop();
  EXPECT_THAT(ModesAfter(600), ElementsAre(true));
}

TEST_F(StartupModeTest, HearsOfAChangeDuringAnUpdate) {
  core.Signals().OnStartup(false);
  // The change comes while the first update is running. Its schedule still exists, so none is set
  // for the change; the logic has to notice the difference afterwards and sets a new one for a
  // second later.
  control->onCall = [this] { Change(false); };
  EXPECT_THAT(ModesAfter(600), ElementsAre(true, false));
}

TEST_F(StartupModeTest, UpdatesAtTheStopWhenTheProductNeverStartedUp) {
  // No start was signalled, so a missing schedule must not be taken for finished work.
  core.Signals().OnStop();
  EXPECT_THAT(ModesAfter(0), ElementsAre(true));
}

TEST_F(StartupModeTest, ControlsProgramsOfflineOnceThatIsPossible) {
  const auto hips = qon::GetInterface<product::IHipsServiceStateController>(core.Locator());
  // The first attempt finds no interface and fails. The retry a second later has to carry the wish
  // that was given before.
  core.Remove<product::IHipsServiceStateController>();
  Change(false);
  core.Register<product::IHipsServiceStateController>(hips);
  clock.Advance(1000);
  EXPECT_THAT(HipsCalls(), ElementsAre("SetOfflineControl 0"));
}

TEST_F(StartupModeTest, FollowsTheSettings) {
  tessel::cProductSettings settings;
  core.Signals().OnSettingsApplied(qon::RecordRef(settings));
  // Autostart is on in a new record, so there is nothing to warn of.
  EXPECT_THAT(Items(), IsEmpty());
  EXPECT_THAT(HipsCalls(), ElementsAre("SetOfflineControl 1"));
  settings.EnableAutostart = 0;
  core.Signals().OnSettingsApplied(qon::RecordRef(settings));
  EXPECT_THAT(Items(), ElementsAre("ProductNotAutoRun"));
  EXPECT_THAT(HipsCalls(), ElementsAre("SetOfflineControl 0"));
  // The first round removes the item that the applied settings have added, the second adds it
  // again.
  for (const bool autoStart : {true, false}) {
    Change(autoStart);
    EXPECT_EQ(Items().empty(), autoStart);
    EXPECT_THAT(HipsCalls(),
                ElementsAre(autoStart ? "SetOfflineControl 1" : "SetOfflineControl 0"));
    // There was no start, so this update comes from the changed setting alone, one second after
    // it.
    EXPECT_THAT(ModesAfter(2), ElementsAre(autoStart));
  }
}

}  // namespace
}  // namespace bl
