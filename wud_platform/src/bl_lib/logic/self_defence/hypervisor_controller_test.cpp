/*
 * Drives the controller through the core's signals, fake browser events and a clock moved by hand,
 * then compares the recorded calls to the hypervisor. The tests cover the normal life from start
 * to stop, a subscription that succeeds late, a hypervisor that is busy for a while, and machines
 * where something is missing.
 */
#include "hypervisor_controller.h"

#include <gmock/gmock.h>

#include "platform/tessel/records/product_settings.h"
#include "platform/testing/clock.h"
#include "platform/testing/drivers.h"
#include "platform/testing/secure_banking.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;

class HypervisorControllerTest : public ::testing::Test {
 protected:
  // Goes through OnSettingsChanged, so equal values before and after must have no effect.
  void Change(bool before, bool now) {
    tessel::cProductSettings old, changed;
    old.HypervisorAllowed = before;
    changed.HypervisorAllowed = now;
    core.Signals().OnSettingsChanged(qon::RecordRef(old), qon::RecordRef(changed));
  }
  void TellOfBrowser(bool flag) {
    core.Get<fake::SafeBrowsersEvents>().Fire(&product::ISafeBrowsersEvents::OnSafeBrowserEvent,
                                              product::SafeBrowserEvent(), 7u, flag);
  }
  std::size_t CountSinks() { return core.Get<fake::SafeBrowsersEvents>().CountSinks(); }

  fake::StoppedClock clock;
  TestCore core;
  fake::Hypervisor& hypervisor = core.Get<fake::Hypervisor>();
  // Created after the core, whose signals it connects to in its constructor.
  const qon::objptr_t<HypervisorController> controller =
      MakeLogic<HypervisorController>(core.Environment());
};

// The steps build on one another and can't be reordered. In "no change" the last browser goes, but
// the event lacks the flag and the mode stays; the flagged event after it brings SetHvmMode 0.
TEST_F(HypervisorControllerTest, IsOnWhileItIsAllowedAndABrowserIsProtected) {
  const struct {
    const char* what;
    std::function<void()> act;
    std::vector<std::string> calls;
  } steps[] = {
      {"setting before the start", [&] { Change(false, true); }, {}},
      {"start", [&] { core.Signals().OnStartupDelayed(); }, {"SetHvmMode 0"}},
      {"a second start", [&] { core.Signals().OnStartupDelayed(); }, {}},
      {"a browser", [&] { hypervisor.browsersCount = 1, TellOfBrowser(true); }, {"SetHvmMode 1"}},
      {"no change", [&] { hypervisor.browsersCount = 0, TellOfBrowser(false); }, {}},
      {"no browser", [&] { TellOfBrowser(true); }, {"SetHvmMode 0"}},
      {"not allowed", [&] { hypervisor.browsersCount = 1, Change(true, false); }, {"SetHvmMode 0"}},
      {"the same", [&] { Change(false, false); }, {}},
      {"allowed", [&] { Change(false, true); }, {"SetHvmMode 1"}},
      {"stop", [&] { core.Signals().OnStop(); }, {"SetHvmMode 0"}},
      {"a browser after the stop", [&] { TellOfBrowser(true); }, {}},
  };
  for (const auto& step : steps) {
    step.act();
    // Take also empties the list, so a step is compared with its own calls alone.
    EXPECT_EQ(core.calls->Take(), step.calls) << step.what;
  }
  EXPECT_EQ(CountSinks(), 0u);
  bool isAllowed = false;
  controller->IsHypervisorAllowed(isAllowed);
  // Stopping turns the mode off but leaves the setting as it was.
  EXPECT_TRUE(isAllowed);
}

TEST_F(HypervisorControllerTest, SeesABrowserThatCameBeforeItHeardOfBrowsers) {
  Change(false, true);
  // The subscription fails at first, and the browser comes in the meantime without an event. The
  // mode can then become 1 only if the list is read again once the subscription succeeds.
  core.Get<fake::SafeBrowsersEvents>().Refuse(qon::eLocked);
  core.Signals().OnStartupDelayed();
  hypervisor.browsersCount = 1;
  core.Get<fake::SafeBrowsersEvents>().Refuse(qon::sOk);
  core.calls->Take();
  clock.Advance(1'000);
  EXPECT_THAT(core.calls->Take(), ElementsAre("SetHvmMode 1"));
}

TEST_F(HypervisorControllerTest, TriesUntilABusyHypervisorIsSwitched) {
  hypervisor.browsersCount = 1;
  const std::function<void()> wishes[] = {
      [&] { core.Signals().OnStartupDelayed(); },
      [&] { Change(false, true); },
      [&] { hypervisor.browsersCount = 0, TellOfBrowser(true); },
  };
  const char* const calls[] = {"SetHvmMode 0", "SetHvmMode 1", "SetHvmMode 0"};
  // In each round the hypervisor refuses while the wish is made and works again afterwards. The
  // calls up to then are dropped, so what remains comes from the retry, which must set the mode
  // once and then end.
  for (int i = 0; i < 3; ++i) {
    hypervisor.result = qon::eLocked;
    wishes[i]();
    hypervisor.result = qon::sOk;
    core.calls->Take();
    clock.Advance(600'000);
    EXPECT_THAT(core.calls->Take(), ElementsAre(calls[i]));
  }
}

TEST_F(HypervisorControllerTest, DoesWithoutWhatTheMachineLacks) {
  // The changes add up, so the second and third entries first put back what the one before them
  // changed. The provider stays removed in the last round, where the hypervisor goes too.
  const std::function<void()> lacks[] = {
      [&] { hypervisor.supportState = 1; },
      [&] { hypervisor.supportState = 0, core.lifeCycle->isStopping = true; },
      [&] { core.lifeCycle->isStopping = false, core.Remove<product::ISafeBrowsersProvider>(); },
      [&] { core.Remove<product::IHypervisor>(); },
  };
  for (const auto& lose : lacks) {
    lose();
    core.Signals().OnStartupDelayed();
    // The setting is switched on and off again to show that updates without a started hypervisor
    // make no calls, and that the next round begins with the same setting.
    Change(false, true);
    Change(true, false);
    core.Signals().OnStop();
    EXPECT_THAT(core.calls->Take(), IsEmpty());
    EXPECT_EQ(CountSinks(), 0u);
  }
  EXPECT_THAT(core.tracer->Text(), HasSubstr("300 bl\t[HypervisorController]\t"));
}

}  // namespace
}  // namespace bl
