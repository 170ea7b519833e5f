#include "self_protected_processes.h"

#include <gmock/gmock.h>

#include "platform/tessel/messages.h"
#include "platform/testing/clock.h"
#include "platform/testing/machine.h"
#include "platform/testing/self_defence.h"
#include "platform/windows/registry.h"
#include "wud_platform/bl/product_sync_data.h"
#include "wud_platform/src/bl_lib/logic/product_state/product_states_provider.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;
using ::testing::UnorderedElementsAre;

class SelfProtectedProcessesTest : public ::testing::Test {
 protected:
  void Apply(bool enabled) {
    tessel::cProductSettings settings;
    settings.EnableSelfProtection = enabled;
    core.Signals().OnSettingsApplied(qon::RecordRef(settings));
  }
  void Change(bool before, bool now) {
    tessel::cProductSettings old, changed;
    old.EnableSelfProtection = before;
    changed.EnableSelfProtection = now;
    core.Signals().OnSettingsChanged(qon::RecordRef(old), qon::RecordRef(changed));
  }
  void Store(bool enabled) {
    ProductSyncDataAccessor(core.Core(), true)
        .GetData()
        .GetStateData()
        .Set(&tessel::cBLBaseSettings::EnableSelfProtection, enabled);
  }
  void SendHost(std::uint32_t message, std::uint32_t processId) {
    core.tessel.Send(tessel::kLifeCycleClass, message, &processId);
  }
  void EndPauseWithoutTheDriver() {
    Apply(true);
    processes->Pause();
    core.Get<fake::SelfDefence>().result = qon::eNotReady;
    processes->Resume();
  }
  bool IsShownAsUnprotected() {
    std::vector<std::string> items;
    states->GetItems(items);
    return !items.empty();
  }

  fake::StoppedClock clock;
  fake::Machine machine;
  TestCore core;
  const std::string self = std::to_string(windows::GetCurrentProcessId());
  const qon::objptr_t<IProductStates> states = MakeLogic<ProductStatesProvider>(core.Environment());
  const qon::objptr_t<SelfProtectedProcesses> processes =
      MakeLogic<SelfProtectedProcesses>(core.Environment(), states);
};

TEST_F(SelfProtectedProcessesTest, FollowsTheSettingsAndThePauses) {
  const std::string on = "SetSelfDefenceEnabled 1, SetProcessesProtection " + self + " 1";
  const std::string off = "SetSelfDefenceEnabled 0, SetProcessesProtection " + self + " 0";
  const struct {
    const char* what;
    std::function<void()> act;
    std::string calls;
    bool isShownAsUnprotected;
  } steps[] = {
      {"pause before any setting", [&] { processes->Pause(); }, "", false},
      {"first setting off", [&] { Apply(false); }, "", true},
      {"setting on", [&] { Change(false, true); }, on, false},
      {"the same again", [&] { Change(true, true); }, "", false},
      {"resume without a pause", [&] { processes->Resume(); }, "", false},
      {"pause", [&] { processes->Pause(); }, off, false},
      {"setting off during the pause", [&] { Change(true, false); }, "", true},
      {"resume with the setting off", [&] { processes->Resume(); }, "", true},
      {"pause with the setting off", [&] { processes->Pause(); }, "", true},
      {"setting on during the pause", [&] { Change(false, true); }, "", false},
      {"resume", [&] { processes->Resume(); }, on, false},
      {"setting off", [&] { Change(true, false); }, off, true},
  };
  for (const auto& step : steps) {
    step.act();
    std::string calls;
    for (const std::string& call : core.calls->Take()) calls += (calls.empty() ? "" : ", ") + call;
    EXPECT_EQ(calls, step.calls) << step.what;
    EXPECT_EQ(IsShownAsUnprotected(), step.isShownAsUnprotected) << step.what;
  }
}

TEST_F(SelfProtectedProcessesTest, ShowsThatTheDriverRefusesToProtect) {
  EndPauseWithoutTheDriver();
  EXPECT_TRUE(IsShownAsUnprotected());
  core.Get<fake::SelfDefence>().result = qon::sOk;
  clock.Advance(1'000);
  EXPECT_TRUE(core.Get<fake::SelfDefence>().isEnabled);
  EXPECT_FALSE(IsShownAsUnprotected());
}

TEST_F(SelfProtectedProcessesTest, ALaterTryFollowsTheLastWish) {
  EndPauseWithoutTheDriver();
  core.Get<fake::SelfDefence>().result = qon::sOk;
  processes->Pause();  // the next installation has begun
  clock.Advance(600'000);
  EXPECT_FALSE(core.Get<fake::SelfDefence>().isEnabled);
}

// An installation may begin as the driver gives in, and because it is told of that.
TEST_F(SelfProtectedProcessesTest, LetsAnInstallationPauseItDuringALaterTry) {
  EndPauseWithoutTheDriver();
  core.Get<fake::SelfDefence>().result = qon::sOk;
  core.Signals().OnProductStateChanged.Connect([&](const auto&) { processes->Pause(); });
  clock.Advance(1'000);
  EXPECT_FALSE(core.Get<fake::SelfDefence>().isEnabled);
}

TEST_F(SelfProtectedProcessesTest, GuardsWhoConnectedWhileTheDriverWasBusy) {
  Apply(true);
  core.Get<fake::SelfDefence>().result = qon::eNotReady;
  SendHost(tessel::kHostProcessConnected, 80);
  SendHost(tessel::kHostProcessConnected, 81);
  SendHost(tessel::kHostProcessDisconnected, 81);
  core.Get<fake::SelfDefence>().result = qon::sOk;
  core.calls->Take();
  clock.Advance(600'000);
  EXPECT_THAT(core.calls->Take(),
              UnorderedElementsAre("SetProcessesProtection 80 1", "RegisterInvisibleProcess 80"));
}

TEST_F(SelfProtectedProcessesTest, GuardsWhoConnects) {
  fake::UserInterface gui(70), gone(0);
  core.tessel.Send(tessel::kLifeCycleClass, tessel::kUserInterfaceConnected, &gui);
  core.tessel.Send(tessel::kLifeCycleClass, tessel::kUserInterfaceConnected, &gone);
  EXPECT_THAT(core.calls->Take(), ElementsAre("SetProcessesProtection 70 1"));
  Store(false);
  SendHost(tessel::kHostProcessConnected, 80);
  EXPECT_THAT(core.calls->Take(),
              ElementsAre("SetProcessesProtection 80 0", "RegisterInvisibleProcess 80"));
  core.tessel.Send(tessel::kLifeCycleClass, tessel::kHostProcessConnected);
  SendHost(tessel::kHostProcessConnected, 0);
  EXPECT_THAT(core.calls->Take(), IsEmpty());

  gui.processId = 0;  // it has died, and cannot be asked any more
  core.tessel.Send(tessel::kLifeCycleClass, tessel::kUserInterfaceDisconnected, &gui);
  EXPECT_THAT(core.calls->Take(), ElementsAre("NotifyUiDisconnected"));
  SendHost(tessel::kHostProcessDisconnected, 80);
  Apply(true);
  processes->Pause();
  EXPECT_THAT(core.calls->Take(),
              ElementsAre("SetSelfDefenceEnabled 0", "SetProcessesProtection " + self + " 0"));
}

TEST_F(SelfProtectedProcessesTest, GuardsAProcessUntilItsLastConnectionEnds) {
  fake::UserInterface old(1), anew(1);
  Apply(true);
  const auto send = [&](std::uint32_t message, fake::UserInterface& gui) {
    core.tessel.Send(tessel::kLifeCycleClass, message, &gui);
  };
  const auto guarded = [&] {
    core.calls->Take();
    processes->Pause();
    processes->Resume();
    return core.calls->Take().back();
  };
  send(tessel::kUserInterfaceConnected, old);
  send(tessel::kUserInterfaceConnected, anew);
  send(tessel::kUserInterfaceDisconnected, old);
  EXPECT_EQ(guarded(), "SetProcessesProtection 1," + self + " 1");
  send(tessel::kUserInterfaceDisconnected, anew);
  EXPECT_EQ(guarded(), "SetProcessesProtection " + self + " 1");
}

TEST_F(SelfProtectedProcessesTest, LeavesTheSettingWhereTheDriverFindsIt) {
  Store(false);
  core.Signals().OnPostInstall(PostInstallReason::kInstall);
  windows::RegistryKey key;
  ASSERT_EQ(key.Open(windows::HKEY_LOCAL_MACHINE, u"Software\\MorvathLab\\OXR16.0.1\\settings",
                     windows::KEY_READ),
            0u);
  windows::RegistryValue value;
  ASSERT_EQ(key.GetValue(u"EnableSelfProtection", value), 0u);
  EXPECT_EQ(value.data, (std::vector<std::uint8_t>{0, 0, 0, 0}));
}

TEST_F(SelfProtectedProcessesTest, DoesNothingWithoutTheDriver) {
  core.lifeCycle->isSelfDefenceAvailable = false;
  const auto inert = MakeLogic<SelfProtectedProcesses>(core.Environment(), states);
  EXPECT_EQ(inert->Pause(), qon::sOk);
  EXPECT_EQ(inert->Resume(), qon::sOk);
  EXPECT_THAT(core.calls->Take(), IsEmpty());
}

}  // namespace
}  // namespace bl
