/*
 * Checks when the component answers, what it tells the engine and which choice outlives a restart.
 * LoadBases fires the load event, host.calls records the modes the engine was given, and Restart
 * makes a new component and a new storage object over the same host, so just the stored state is
 * carried over.
 */
#include "safe_scan_logic.h"

#include <gmock/gmock.h>

#include "platform/product/scan_engine.h"
#include "platform/testing/bases.h"
#include "platform/testing/clock.h"
#include "platform/testing/machine.h"
#include "wud_platform/src/bl_lib/logic/settings/persistent_storage.h"
#include "wud_platform/src/bl_lib/testing/test_environment.h"

namespace bl {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;

class SafeScanLogicTest : public ::testing::Test {
 protected:
  SafeScanLogicTest() { Restart(); }

  void Restart() {
    logic = nullptr;
    logic = MakeLogic<SafeScanLogic>(
        host.Environment(),
        qon::objptr_t<IPersistentStorage>(MakeLogic<PersistentStorage>(host.Environment())));
  }
  // Reason 0 is the load that the component acts on.
  void LoadBases(std::uint32_t reason = 0) {
    host.Get<fake::BasesLoadEvents>().Fire(&product::IBasesLoadEvents::OnBasesLoaded,
                                           product::BasesInfo(), reason);
  }

  fake::Machine machine;
  TestEnvironment host;
  qon::objptr_t<SafeScanLogic> logic;
};

// Neither a load for another reason nor one that happened while the subscription was refused opens
// the component.
TEST_F(SafeScanLogicTest, WaitsForTheEngine) {
  LoadBases(1);
  EXPECT_EQ(logic->IsSafeScanEnabled(), qon::eNotReady);
  EXPECT_EQ(logic->SetSafeScanState(SafeScanState::kOff), qon::eNotReady);
  EXPECT_THAT(host.calls->Take(), IsEmpty());
  host.Get<fake::BasesLoadEvents>().Refuse(qon::eNotReady);
  Restart();
  LoadBases();
  EXPECT_EQ(logic->IsSafeScanEnabled(), qon::eNotReady);

  // The engine came after the component, and had loaded its databases before.
  host.Get<fake::BasesLoadEvents>().Refuse(qon::sOk);
  // With the refusal lifted, this signal lets the component catch up without a new load event, and
  // the engine is told exactly once.
  host.signals->OnStartupDelayed();
  EXPECT_EQ(logic->IsSafeScanEnabled(), qon::sOk);
  EXPECT_THAT(host.calls->Take(), ElementsAre("SetSafeScanMode 1"));
}

TEST_F(SafeScanLogicTest, TellsTheEngineWhatTheUserHasChosen) {
  host.Get<fake::BasesLoadEvents>().Refuse(qon::sOk);
  LoadBases();
  EXPECT_EQ(logic->SetSafeScanState(SafeScanState::kOff), qon::sOk);
  EXPECT_EQ(logic->IsSafeScanEnabled(), qon::sFalse);
  // Drops the calls made so far, so that the next check sees just what follows the restart.
  host.calls->Take();
  Restart();
  LoadBases();
  EXPECT_THAT(host.calls->Take(), ElementsAre("SetSafeScanMode 0"));
  EXPECT_EQ(logic->SetSafeScanState(SafeScanState::kOn), qon::sOk);
  EXPECT_EQ(logic->IsSafeScanEnabled(), qon::sOk);

  // What the engine has refused is not kept.
  host.Register(product::IEngineFacade::iid, nullptr, product::IEngineFacade::clsid);
  EXPECT_LT(logic->SetSafeScanState(SafeScanState::kOff), 0);
  EXPECT_EQ(logic->IsSafeScanEnabled(), qon::sOk);
  Restart();
  LoadBases();
  EXPECT_EQ(logic->IsSafeScanEnabled(), qon::sOk);
}

// The databases load while the engine cannot be had. It comes back under the same key, but is told
// the mode only when the clock moves on.
TEST_F(SafeScanLogicTest, TellsABusyEngineAgain) {
  using Engine = product::IEngineFacade;
  fake::StoppedClock clock;
  qon::objptr_t<Engine> engine;
  host.Locator()->GetService(Engine::iid, Engine::clsid, engine.RefVoid());
  host.Register(Engine::iid, nullptr, Engine::clsid);
  LoadBases();
  host.Register<Engine>(engine, Engine::clsid);
  EXPECT_THAT(host.calls->Take(), IsEmpty());
  clock.Advance(1000);
  EXPECT_THAT(host.calls->Take(), ElementsAre("SetSafeScanMode 1"));
}

// The default is drawn anew at each start, so the choice of it is kept, not what it stood for.
TEST_F(SafeScanLogicTest, KeepsTheChoiceOfTheDefault) {
  LoadBases();
  logic->SetSafeScanState(SafeScanState::kOff);
  logic->SetSafeScanState(SafeScanState::kDefault);
  const auto storage = MakeLogic<PersistentStorage>(host.Environment());
  // Opened with 7 as the fallback, so the 2 expected below can come only from the storage. It is
  // the value of kDefault, which has replaced the kOff chosen before it.
  const auto stored = OpenPersistentValue<std::uint32_t>(qon::objptr_t<IPersistentStorage>(storage),
                                                         "", "SafeScanState", 7);
  EXPECT_EQ(GetPersistentValue<std::uint32_t>(stored), 2u);
}

}  // namespace
}  // namespace bl
