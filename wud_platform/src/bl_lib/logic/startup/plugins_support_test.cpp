#include "plugins_support.h"

#include <gmock/gmock.h>

#include "platform/testing/drive_root.h"
#include "platform/testing/environment.h"
#include "platform/testing/machine.h"
#include "platform/windows/file.h"
#include "wud_platform/bl/interfaces/machine_id.h"
#include "wud_platform/bl/product_sync_data.h"
#include "wud_platform/src/bl_lib/logic/settings/persistent_storage.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;

struct Listener final : qon::Object<IPluginsSupportEvents> {
  result_t OnPluginsInstalledChanged(std::uint32_t browsers, bool installed) override {
    changes.push_back(std::to_string(browsers) + (installed ? " installed" : " missing"));
    return qon::sOk;
  }
  std::vector<std::string> changes;
};

class PluginsSupportTest : public ::testing::Test {
 protected:
  PluginsSupportTest() {
    core.environment->Set(u"ProductRoot", u"C:\\Product");
    plugins->Subscribe(listener.Get());
  }
  void Install(std::uint32_t initMode) {
    ProductSyncDataAccessor(core.Core(), true)
        .GetData()
        .GetStateData()
        .Set(&tessel::cBLBaseSettings::InitMode, initMode);
    core.Signals().OnPostInstall(PostInstallReason::kInstall);
  }
  std::vector<std::string> TakeChanges() {
    core.WaitForTasks();
    return std::exchange(listener->changes, {});
  }

  fake::DriveRoot drives;
  fake::Machine machine;
  TestCore core;
  const qon::objptr_t<Listener> listener = qon::MakeObject<Listener>();
  const qon::objptr_t<IPersistentStorage> storage =
      MakeLogic<PersistentStorage>(core.Environment());
  const qon::objptr_t<PluginsSupportLogic> plugins =
      MakeLogic<PluginsSupportLogic>(core.Environment(), storage);
};

TEST_F(PluginsSupportTest, InstallsWhatIsMissingOnce) {
  drives.Write(u"C:\\Product\\plugins-setup.exe",
               "#!/bin/sh\nfor a in \"$@\"; do printf '[%s]' \"$a\"; done > run.txt\nexit 5\n");
  for (const std::uint32_t browsers : {1, 2, 4, 7}) {
    EXPECT_EQ(plugins->IsPluginMissing(browsers), 0);
    EXPECT_EQ(plugins->InstallPlugin(browsers), qon::sOk);
  }
  Install(tessel::BL_INITMODE_INIT | tessel::BL_INITMODE_UPGRADE);
  EXPECT_THAT(TakeChanges(), IsEmpty());
  Install(tessel::BL_INITMODE_INIT);
  EXPECT_THAT(TakeChanges(), ElementsAre("1 missing"));
  EXPECT_EQ(plugins->IsPluginMissing(3), 1);
  EXPECT_EQ(plugins->IsPluginMissing(6), 0);
  EXPECT_EQ(plugins->InstallPlugin(1), qon::sOk);
  EXPECT_THAT(TakeChanges(), ElementsAre("1 installed"));
  EXPECT_EQ(plugins->IsPluginMissing(1), 0);
  EXPECT_EQ(windows::ReadWholeFile(u"C:\\Product\\run.txt"),
            "[--install][--browser=ie]"
            "[--config=C:\\Product\\skin\\resources\\neutral\\locs\\plugins_config.lt]");
}

TEST_F(PluginsSupportTest, KnowsThatASetupDidNotStart) {
  Install(tessel::BL_INITMODE_INIT);
  TakeChanges();
  EXPECT_EQ(plugins->InstallPlugin(1), qon::sOk);
  EXPECT_THAT(TakeChanges(), ElementsAre("1 installed", "1 missing"));
  EXPECT_EQ(plugins->IsPluginMissing(1), 1);
  EXPECT_EQ(plugins->InstallPlugin(7), qon::sOk);
  EXPECT_THAT(TakeChanges(), ElementsAre("1 installed", "1 missing"));
  EXPECT_EQ(plugins->IsPluginMissing(6), 0) << "those that were there";
}

TEST_F(PluginsSupportTest, InstallsEachOfSeveralPlugIns) {
  const auto installed = OpenPersistentValue<std::uint32_t>(storage, "", "PluginsInstalled", 0);
  SetPersistentValue<std::uint32_t>(installed, kInternetExplorerPlugin);
  drives.Write(u"C:\\Product\\plugins-setup.exe", "#!/bin/sh\necho \"$2\" >> run.txt\n");
  EXPECT_EQ(plugins->InstallPlugin(7), qon::sOk);
  EXPECT_THAT(TakeChanges(), ElementsAre("6 installed"));
  EXPECT_EQ(windows::ReadWholeFile(u"C:\\Product\\run.txt"),
            "--browser=chrome\n--browser=firefox\n");
}

struct MachineId final : qon::Object<IMachineIdService> {
  result_t GetMachineId(std::u16string& id, bool) override { return id = u"{1}", qon::sOk; }
};

TEST_F(PluginsSupportTest, TellsTheMachinesId) {
  std::u16string id;
  EXPECT_LT(plugins->GetDeviceId(id), 0);
  core.Register<IMachineIdService>(qon::MakeObject<MachineId>());
  EXPECT_EQ(plugins->GetDeviceId(id), qon::sOk);
  EXPECT_EQ(id, u"{1}");
}

}  // namespace
}  // namespace bl
