// What the product does with the machine in each kind of start: one row for each, from the loading
// of the module to its end.
#include <gmock/gmock.h>

#include "ferrin/src/bl_fe/testing/test_product.h"
#include "platform/product/installer.h"
#include "platform/qon/storage.h"
#include "platform/testing/clock.h"
#include "platform/testing/drive_root.h"
#include "platform/testing/environment.h"
#include "platform/testing/system_info.h"
#include "upgrade/testing/old_settings.h"
#include "wud_platform/bl/interfaces/eula.h"
#include "wud_platform/bl/interfaces/init_mode_resetter.h"
#include "wud_platform/bl/interfaces/oxr_installer_service.h"
#include "wud_platform/bl/interfaces/plugins_support.h"
#include "wud_platform/src/bl_lib/logic/startup/restore_after_windows_refresh.h"

namespace bl {
namespace {

std::uint32_t ForbidSelfDefence() { return 1; }

class Starts : public ::testing::Test {
 protected:
  struct Start {
    const char* what;
    std::uint32_t initMode;
    std::function<void()> prepare;
    std::string calls;
  };

  // The calls that steer drivers, the engine, the service and certificates.
  std::string TakeCalls() {
    constexpr std::string_view kSteering[] = {
        "SetSelfDefenceEnabled", "StartEventProcessor", "SelfDefence Stop",
        "FileMonitor",           "SetHvmMode",          "SetScanLevel",
        "SetAutostart",          "SetOfflineControl",   "ReinstallCertificates"};
    std::string text;
    for (const std::string& call : product.calls->Take()) {
      const auto isSteering = [&](std::string_view known) { return call.starts_with(known); };
      if (std::any_of(std::begin(kSteering), std::end(kSteering), isSteering)) {
        text += (text.empty() ? "" : ", ") + call;
      }
    }
    return text;
  }
  std::string Run(const Start& start) {
    if (start.prepare) start.prepare();
    product.calls->Take();
    EXPECT_EQ(product.Load(), qon::sOk);
    product.ChangeSetting(&tessel::cProductSettings::InitMode, start.initMode);
    product.SendStartup();
    // The user interface does its first steps.
    product.GetService<IInitModeResetter>()->ResetInitMode();
    product.SendStartup();
    product.Core().GetStateProvider()->OnStartupDelayedEvent();
    product.WaitForTasks();
    const std::string facts = GetFacts();
    product.SendPrepareToStop();
    product.Unload();
    return TakeCalls() + facts;
  }
  std::string GetFacts() {
    std::string facts;
    const auto plugins = product.GetService<IPluginsSupport>();
    if (plugins->IsPluginMissing(kInternetExplorerPlugin) == 1) facts += "; plug-in missing";
    if (product.Core().GetStateProvider()->IsRestoredAfterRefresh()) facts += "; settings restored";
    return facts;
  }

  void RestartMachine() { clock.SetTime(now += 10'000'000'000'000'000); }
  // Leaves what the product had saved in the old system's folder.
  void RefreshSystem() {
    RestartMachine();
    std::u16string folder;
    product.environment->Expand(u"%DataFolder%", folder);
    const std::u16string path = u"C:\\Windows.old" + folder.substr(2);
    product.drives.MakeFolder(path);
    qon::objptr_t<qon::IStorage> storage;
    qon::GetInterface<qon::IXmlStorageFactory>(product.Locator())
        ->CreateXmlStorageFromFile(path + u"\\last_settings.xml", false, storage.Ref());
    RestorableSettings saved{.osMajorVersion = 10};
    qon::GetInterface<qon::IStorageSerializer>(product.Locator())->Serialize(storage.Get(), saved);
    ASSERT_EQ(storage->Flush(), qon::sOk);
  }

  std::uint64_t now = fake::StoppedClock::kDefaultTime;
  fake::StoppedClock clock;
  TestProduct product;
};

TEST_F(Starts, SteerTheMachine) {
  const std::string begin = "FileMonitor SetState 1, StartEventProcessor, SetHvmMode 0, ";
  const std::string end = "SetHvmMode 0, SetAutostart 1, SelfDefence Stop, FileMonitor SetState 4";
  const std::string usual = "SetOfflineControl 1, " + begin + "SetScanLevel 2, " + end;
  const auto forbidDriver = [this] {
    product.tessel.SetFunction(5, 0xF4EDDDC3, reinterpret_cast<void*>(&ForbidSelfDefence));
  };
  const auto allowDriver = [this] { product.tessel.SetFunction(5, 0xF4EDDDC3, nullptr); };
  using namespace tessel;
  const Start starts[] = {
      {"first", 0, {}, usual},
      {"ordinary", 0, {}, usual},
      {"after a restart of the machine", 0, [this] { RestartMachine(); }, usual},
      {"after an upgrade of the system",
       BL_INITMODE_INIT | BL_INITMODE_OSUPGRADE,
       {},
       "SetOfflineControl 1, ReinstallCertificates, " + begin + "SetScanLevel 2, " + end},
      {"after a refresh of the system", 0, [this] { RefreshSystem(); },
       usual + "; settings restored"},
      {"without the driver", 0, forbidDriver,
       "SetOfflineControl 1, SetScanLevel 2, SetAutostart 1"},
      {"by the installer", BL_INITMODE_INIT, allowDriver, usual + "; plug-in missing"},
  };
  for (const Start& start : starts) EXPECT_EQ(Run(start), start.calls) << start.what;
}

struct Installer final : product::IOXRInstaller {
  bool Initialize(product::IInstallerTrace*, const char*) override { return true; }
  void Release() override { isReleased = true; }
  bool OnProductMigration() override { return true; }
  bool QueryTextList(std::uint32_t, product::IInstallerTexts**) override { return true; }
  bool QueryTextList2(std::uint32_t, product::IInstallerTexts**) override { return true; }
  bool isReleased = false;
} g_installer;

TEST_F(Starts, WaitForTheUserAfterTheInstallerHasExchangedTheProduct) {
  const auto getInstaller = +[](product::IOXRInstaller** out) { *out = &g_installer; };
  product.machine->libraries[u"oxrinst.dll"]["GetOXRInstaller"] =
      reinterpret_cast<void*>(getInstaller);
  ASSERT_EQ(product.Load(), qon::sOk);
  EXPECT_EQ(product.SendStartup(), qon::sOk);
  qon::objptr_t<IProductService> service;
  ASSERT_EQ(
      product.GetService<IOxrInstallerService>()->GetProductService(u"migration", service.Ref()),
      qon::sOk);
  EXPECT_EQ(service->Run(), qon::sOk);
  service = nullptr;
  EXPECT_TRUE(g_installer.isReleased);
  product.Unload();

  ASSERT_EQ(product.Load(), qon::sOk);
  EXPECT_LT(product.SendStartup(), 0);
  EXPECT_TRUE(product.Core().GetStateProvider()->IsInstallMode());
}

TEST_F(Starts, TellTheUserThatTheProductWasAdaptedToAnotherWindows) {
  auto& system = product.Get<fake::SystemInfo>();
  for (const bool isExchanged : {false, true}) {
    system.isOsExchanged = isExchanged;
    RestartMachine();
    Run({.what = "before the adaptation"});
  }
  system.isOsExchanged = false;
  RestartMachine();
  ASSERT_EQ(product.Load(), qon::sOk);
  product.SendStartup();
  product.GetService<IEula>()->Accept();
  product.ConnectUserInterface();
  product.WaitForTasks();
  EXPECT_EQ(product.PopBalloon(), eNtfAdaptationDoneAfterOsVerChanged);
}

TEST_F(Starts, TakeOverTheSettingsOfAnOlderVersion) {
  std::u16string root, data;
  product.environment->Expand(u"%ProductRoot%", root);
  product.environment->Expand(u"%Data%", data);
  upgrade::InstallDefaults(data);
  upgrade::WriteTesselSettings(root + u"\\install.cfg", upgrade::MakeOldSettings(13));
  const Start byInstaller{.what = "by the installer", .initMode = tessel::BL_INITMODE_INIT};
  Run(byInstaller);
  tessel::cProductSettings settings;
  EXPECT_EQ(product.tasks.GetProfileInfo("Product", settings), qon::sOk);
  EXPECT_EQ(settings.BackupDays, 41u);
  EXPECT_EQ(settings.ProxySettings.ProxyHost, u"proxy.example");

  // Once: what the user has set since then is newer.
  settings.BackupDays = 77;
  product.tasks.SetProfileInfo("Product", settings);
  Run(byInstaller);
  product.tasks.GetProfileInfo("Product", settings);
  EXPECT_EQ(settings.BackupDays, 77u);
}

}  // namespace
}  // namespace bl
