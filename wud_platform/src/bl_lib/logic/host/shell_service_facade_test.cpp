/*
 * Runs the facade in a TestCore with a fake password handler and the real ProductExitLocker. The
 * calls that reach the core are recorded in core.calls, and the tests compare that record with
 * what they expect, so that a refused command must show no call at all.
 */
#include "shell_service_facade.h"

#include <gmock/gmock.h>

#include "wud_platform/src/bl_lib/logic/product_state/product_exit_locker.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;

// Guards the settings, but not the exit.
struct Passwords final : qon::Object<IPasswordHandler> {
  qon::result_t CheckPasswordForArea(const std::u16string& password,
                                     const std::string& area) override {
    // The area is looked at before the password, so even "secret" gets kAreaNotProtected for
    // "Exit".
    if (area != "Settings") return kAreaNotProtected;
    return password == u"secret" ? qon::sOk : qon::sFalse;
  }
};

class ShellServiceFacadeTest : public ::testing::Test {
 protected:
  ShellServiceFacadeTest() {
    core.tasks.Start();
    // Drops what the start itself recorded, so that a test sees only the calls it causes.
    core.calls->Take();
  }

  TestCore core;
  const qon::objptr_t<IProductExitLocker> exitLocker =
      MakeLogic<ProductExitLocker>(core.Environment());
  const qon::objptr_t<ShellServiceFacade> shell =
      MakeLogic<ShellServiceFacade>(core.Environment(), qon::MakeObject<Passwords>(), exitLocker);
};

TEST_F(ShellServiceFacadeTest, StopsTasks) {
  EXPECT_EQ(shell->StopTask(""), qon::eInvalidArgument);
  EXPECT_EQ(shell->StopTask("Nonsense"), qon::eInvalidArgument);
  EXPECT_EQ(shell->StopTask("Firewall"), qon::sOk);
  EXPECT_EQ(shell->StopTask("Updater"), qon::sOk);
  // The two refused names left no call. The firewall is disabled under its group's name, while the
  // updater gets a plain stop.
  EXPECT_THAT(core.calls->Take(), ElementsAre("DisableProfile FirewallGroup", "Stop Updater"));
  // Each pair holds what the task manager answers and what StopTask must make of it; the last one
  // is not passed on.
  for (const auto& [failure, result] :
       {std::pair{qon::eLocked, qon::eLocked}, std::pair{qon::eNotSupported, qon::eNotSupported},
        std::pair{qon::eNotReady, qon::eUnspecified}}) {
    core.tasks.SetResult("Stop Updater", failure);
    EXPECT_EQ(shell->StopTask("Updater"), result);
  }
}

TEST_F(ShellServiceFacadeTest, SecuredCommandsNeedAProtectedAreaAndItsPassword) {
  EXPECT_EQ(shell->Stop("Updater", u"wrong"), qon::sFalse);
  EXPECT_EQ(shell->Import(u"C:\\a.cfg", u"wrong"), qon::sFalse);
  // The password is right for the settings, but the exit is not protected here, and only sOk lets
  // a command go on.
  EXPECT_EQ(shell->SecureExit(u"secret"), IPasswordHandler::kAreaNotProtected);
  EXPECT_THAT(core.calls->Take(), IsEmpty());
  EXPECT_EQ(shell->Stop("Updater", u"secret"), qon::sOk);
  EXPECT_EQ(shell->Import(u"C:\\a.cfg", u"secret"), qon::sOk);
  EXPECT_THAT(core.calls->Take(), ElementsAre("Stop Updater", "ImportSettings C:\\a.cfg"));
}

TEST_F(ShellServiceFacadeTest, ExitWaitsForNobodyButTheLock) {
  qon::objptr_t<IProductExitLockGuard> guard;
  exitLocker->LockProductExit(guard.Ref());
  // While guard holds the lock, Exit returns before it turns to the task manager, hence the empty
  // record below.
  EXPECT_EQ(shell->Exit(), qon::eLocked);
  EXPECT_THAT(core.calls->Take(), IsEmpty());
  guard->Unlock();
  EXPECT_EQ(shell->Exit(), qon::sOk);
  EXPECT_EQ(core.calls->Take().size(), 1u);
}

}  // namespace
}  // namespace bl
