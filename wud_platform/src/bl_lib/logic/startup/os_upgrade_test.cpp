#include "os_upgrade.h"

#include <gmock/gmock.h>

#include "platform/testing/environment.h"
#include "platform/testing/machine.h"
#include "platform/testing/system_info.h"
#include "wud_platform/src/bl_lib/logic/settings/persistent_storage.h"
#include "wud_platform/src/bl_lib/testing/fake_balloon_queue.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl {
namespace {

struct Counters final : qon::Object<IRebootCounters> {
  result_t SetRebootsSinceInstall(std::uint32_t count) override { return sinceInstall = count, 0; }
  result_t SetRebootsInUserMode(std::uint32_t count) override { return inUserMode = count, 0; }
  result_t SetFirstStartInUserMode(std::uint64_t time) override { return firstStart = time, 0; }
  std::uint32_t sinceInstall = 3;
  std::uint32_t inUserMode = 2;
  std::uint64_t firstStart = 5;
};

class OsUpgradeTest : public ::testing::Test {
 protected:
  // The component as a start of the product makes it.
  void Start(bool isAfterReboot) {
    upgrade = nullptr;
    core.lifeCycle->startKind = isAfterReboot ? StartKind::kAfterReboot : StartKind::kOrdinary;
    upgrade = MakeLogic<OsUpgrade>(core.Environment(), storage, balloons, counters);
    core.Signals().OnStartup(isAfterReboot);
  }

  fake::Machine machine;
  TestCore core;
  fake::SystemInfo& system = core.Get<fake::SystemInfo>();
  const qon::objptr_t<IPersistentStorage> storage =
      MakeLogic<PersistentStorage>(core.Environment());
  const qon::objptr_t<FakeBalloonQueue> balloons = qon::MakeObject<FakeBalloonQueue>(core.calls);
  const qon::objptr_t<Counters> counters = qon::MakeObject<Counters>();
  qon::objptr_t<OsUpgrade> upgrade;
};

TEST_F(OsUpgradeTest, NoticesTheUpgradeAndTellsOfTheAdaptation) {
  const struct {
    const char* what;
    bool isAfterReboot;
    bool isExchanged;
    std::uint32_t version;
    std::uint32_t rebootsSinceInstall;
    std::size_t balloons;
  } starts[] = {
      {"exchanged, but not restarted", false, true, 19, 3, 0},
      {"exchanged for who knows what", true, true, 0, 3, 0},
      {"nothing to adapt", true, false, 19, 3, 0},
      {"exchanged", true, true, 19, 0, 0},
      {"adapted, but not restarted", false, false, 19, 0, 0},
      {"adapted", true, false, 19, 0, 1},
      {"afterwards", true, false, 19, 0, 0},
  };
  for (const auto& start : starts) {
    system.isOsExchanged = start.isExchanged;
    system.osVersionId = start.version;
    Start(start.isAfterReboot);
    EXPECT_EQ(counters->sinceInstall, start.rebootsSinceInstall) << start.what;
    EXPECT_EQ(balloons->Take().size(), start.balloons) << start.what;
    EXPECT_EQ(upgrade->IsAdaptationRequired(), !start.isExchanged) << start.what;
  }
  EXPECT_EQ(counters->inUserMode, 0u);
  EXPECT_EQ(counters->firstStart, ~std::uint64_t{0});
  SetPersistentValue(OpenPersistentValue<bool>(storage, "", "SilentAdaptationDone", false), true);
  Start(true);
  const auto shown = balloons->Take();
  ASSERT_EQ(shown.size(), 1u);
  EXPECT_EQ(shown[0].notificationId, 0x4002E);
}

TEST_F(OsUpgradeTest, KnowsTheCommandOfTheInstaller) {
  Start(false);
  std::u16string program, arguments;
  bool flag = false;
  core.environment->Set(u"ProductCode", u"");
  EXPECT_EQ(upgrade->GetAdaptationCommand(program, arguments, flag), qon::eInvalidState);
  EXPECT_FALSE(flag);
  core.environment->Set(u"ProductCode", u"{7}");
  EXPECT_EQ(upgrade->GetAdaptationCommand(program, arguments, flag), qon::sOk);
  EXPECT_EQ(program, u"msiexec.exe");
  EXPECT_EQ(arguments,
            u"/i {7} /qb REINSTALL=ALL REINSTALLMODE=s REBOOT=Force EXTERNAL_UI=1 OSUPGRADE=1");
  EXPECT_TRUE(flag);
}

}  // namespace
}  // namespace bl
