// What the product does with the machine in each kind of start: one row for each, from the loading
// of the module to its end.
#include <gmock/gmock.h>

#include "ferrin/src/bl_fe/testing/test_product.h"
#include "platform/product/installer.h"
#include "platform/product/keyboard_settings.h"
#include "platform/qon/storage.h"
#include "platform/tessel/messages.h"
#include "platform/tessel/records/hips_settings.h"
#include "platform/tessel/records/parental_control.h"
#include "platform/tessel/records/task_settings.h"
#include "platform/testing/application_control.h"
#include "platform/testing/clock.h"
#include "platform/testing/drive_root.h"
#include "platform/testing/environment.h"
#include "platform/testing/full_disk.h"
#include "platform/testing/settings.h"
#include "platform/testing/system_info.h"
#include "platform/windows/file.h"
#include "qon/datetime.h"
#include "qon/filesystem.h"
#include "upgrade/testing/old_settings.h"
#include "wud_platform/bl/interfaces/eula.h"
#include "wud_platform/bl/interfaces/init_mode_resetter.h"
#include "wud_platform/bl/interfaces/oxr_installer_service.h"
#include "wud_platform/bl/interfaces/persistent_storage.h"
#include "wud_platform/bl/interfaces/plugins_support.h"
#include "wud_platform/bl/interfaces/reset_settings.h"
#include "wud_platform/bl/interfaces/virtual_and_secured_keyboard.h"
#include "wud_platform/src/bl_lib/logic/startup/restore_after_windows_refresh.h"

namespace bl {
namespace {

// Runs the product through whole lives on a simulated machine with a stopped clock, and checks
// what a start does and what it leaves to the next one. Run goes from Load to Unload and returns
// the steering calls with the findings of GetFacts behind them. OldSettings builds on this:
// Install sets up a new version beside the settings file of an older one, and the tests disturb
// the takeover and look at whose values win. ForbidSelfDefence answers 1 in place of a function of
// the host, for the row without the driver.
std::uint32_t ForbidSelfDefence() { return 1; }

class Starts : public ::testing::Test {
 protected:
  struct Start {
    const char* what;
    std::uint32_t initMode;
    std::function<void()> prepare;
    // What Run must return: the calls, joined by commas, and right behind them the facts, each led
    // by a semicolon.
    std::string calls;
    int minutes = 0;
  };

  // The calls that steer drivers, the engine, the service and certificates.
  std::string TakeCalls() {
    // Compared as prefixes, so that arguments stay in the text: "SetScanLevel" lets "SetScanLevel
    // 2" through. A call with another beginning is dropped and may come or go without breaking a
    // row.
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
    // Drops what the preparation and earlier lives have recorded, so that the text begins with
    // this Load.
    product.calls->Take();
    EXPECT_EQ(product.Load(), qon::sOk);
    // Has to stand between Load and the startup, which looks at the mode. With BL_INITMODE_INIT
    // the first startup is refused, and its result is therefore not checked here; the second
    // follows once the mode is reset.
    product.ChangeSetting(&tessel::cProductSettings::InitMode, start.initMode);
    product.SendStartup();
    // The user interface does its first steps.
    product.GetService<IInitModeResetter>()->ResetInitMode();
    product.SendStartup();
    product.Core().GetStateProvider()->OnStartupDelayedEvent();
    clock.Advance(start.minutes * 60'000);
    product.WaitForTasks();
    // The facts are asked of services of the loaded product, so they are collected before the
    // stop. The calls are taken after Unload, because those of the stop, such as "SelfDefence
    // Stop", belong to the row.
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

  // In file time, which counts 100 ns, this is a jump of 10^9 seconds, nearly 32 years. The sum is
  // kept in now, which follows SetTime but not clock.Advance.
  void RestartMachine() { clock.SetTime(now += 10'000'000'000'000'000); }
  // Leaves what the product had saved in the old system's folder.
  void RefreshSystem() {
    RestartMachine();
    std::u16string folder;
    product.environment->Expand(u"%DataFolder%", folder);
    // Cuts off the drive: "C:\Data" would become "C:\Windows.old\Data". The folder must therefore
    // begin with a letter and a colon.
    const std::u16string path = u"C:\\Windows.old" + folder.substr(2);
    product.drives.MakeFolder(path);
    qon::objptr_t<qon::IStorage> storage;
    qon::GetInterface<qon::IXmlStorageFactory>(product.Locator())
        ->CreateXmlStorageFromFile(path + u"\\last_settings.xml", false, storage.Ref());
    RestorableSettings saved{.osMajorVersion = 10};
    qon::GetInterface<qon::IStorageSerializer>(product.Locator())->Serialize(storage.Get(), saved);
    // The file has to be complete before Run loads the product, which looks for it in the old
    // system's folder.
    ASSERT_EQ(storage->Flush(), qon::sOk);
  }

  std::uint64_t now = fake::StoppedClock::kDefaultTime;
  // Declared before the product, so that the clock is already stopped when the product is built
  // and is still there when it is destroyed.
  fake::StoppedClock clock;
  TestProduct product;
};

TEST_F(Starts, SteerTheMachine) {
  const std::string begin = "FileMonitor SetState 1, StartEventProcessor, SetHvmMode 0, ";
  const std::string end = "SetHvmMode 0, SetAutostart 1, SelfDefence Stop, FileMonitor SetState 4";
  const std::string usual = "SetOfflineControl 1, " + begin + "SetScanLevel 2, " + end;
  const auto forbidDriver = [this] {
    // The replacement stays until it is taken back, also over Unload. That is why the row after
    // this one has to call allowDriver.
    product.tessel.SetFunction(5, 0xF4EDDDC3, reinterpret_cast<void*>(&ForbidSelfDefence));
  };
  const auto allowDriver = [this] { product.tessel.SetFunction(5, 0xF4EDDDC3, nullptr); };
  using namespace tessel;
  // The rows share one machine and run in this order, so each finds what the earlier ones have
  // stored. "ordinary" differs from "first" only by its place.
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
  // The plus sign makes a plain function pointer of the lambda, as the product expects of an
  // exported function. Such a lambda cannot capture anything, hence the global installer.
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
  // Gives up the last reference of the test: the installer must be released by this, and no object
  // of the module may be held over the Unload below.
  service = nullptr;
  EXPECT_TRUE(g_installer.isReleased);
  product.Unload();

  // The migration has left its mark in what is stored, since nothing else survives the Unload: the
  // next startup is refused and the product is in install mode.
  ASSERT_EQ(product.Load(), qon::sOk);
  EXPECT_LT(product.SendStartup(), 0);
  EXPECT_TRUE(product.Core().GetStateProvider()->IsInstallMode());
}

// An administrator's configuration comes from a machine in use, and before anybody logs on.
TEST_F(Starts, LeaveTheFirstStepsToTheUserWhateverIsStoredBefore) {
  ASSERT_EQ(product.Load(), qon::sOk);
  product.ChangeSetting(&tessel::cProductSettings::InitMode, tessel::BL_INITMODE_INIT);
  EXPECT_LT(product.tasks.Start(), 0);
  tessel::cProductSettings settings;
  settings.BackupDays = 77;
  // Stores a whole record that was not read from the product, so its InitMode is just the default.
  // Install mode must survive that, and the 77 days must survive the end of install mode.
  EXPECT_EQ(product.tasks.SetProfileInfo("Product", settings), qon::sOk);
  EXPECT_TRUE(product.Core().GetStateProvider()->IsInstallMode());
  EXPECT_EQ(product.GetService<IInitModeResetter>()->ResetInitMode(), qon::sOk);
  // No further startup is sent: the end of install mode has to start the protection by itself.
  EXPECT_EQ(product.tasks.State("Protection"), tessel::kTaskRunning);
  EXPECT_EQ(product.tasks.GetProfileInfo("Product", settings), qon::sOk);
  EXPECT_EQ(settings.BackupDays, 77u);
}

TEST_F(Starts, TellTheUserThatTheProductWasAdaptedToAnotherWindows) {
  auto& system = product.Get<fake::SystemInfo>();
  // The second of these lives ends with the system exchanged, and the life below begins with it no
  // longer so. The balloon is expected after this change from true to false.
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

TEST_F(Starts, BringTheDataOfTasksUpToDateAsSoonAsTheyMay) {
  constexpr const char* kTask = "OHV_Scan_Vulnerabilities";
  ASSERT_EQ(product.Load(), qon::sOk);
  product.ChangeSetting(&tessel::cProductSettings::InitMode, tessel::BL_INITMODE_INIT);
  // Refuses to store the data of this one task during the startup. The refusal is lifted
  // afterwards and no second startup is sent, so the 90 scripts can only come from a new attempt
  // within the 1000 ms.
  product.tasks.SetResult("SetProfileInfo " + std::string(kTask), qon::eLocked);
  product.SendStartup();
  product.tasks.SetResult("SetProfileInfo " + std::string(kTask), 0);
  clock.Advance(1000);
  tessel::cVulnerabilitiesScanSettings settings;
  EXPECT_EQ(product.tasks.GetProfileInfo(kTask, settings), 0);
  EXPECT_EQ(settings.scripts.size(), 90u);
}

TEST_F(Starts, RegisterTheCatalogsOfANewVersionOnceTheHostTakesThem) {
  // Fetched before it is removed, so that the same object can be registered again later. The
  // product is loaded in between and has to do without it at first.
  const auto registrar = qon::GetInterface<qon::ICatalogRegistrar>(product.Locator());
  product.Remove<qon::ICatalogRegistrar>();
  ASSERT_EQ(product.Load(), qon::sOk);
  product.ChangeSetting(&tessel::cProductSettings::InitMode, tessel::BL_INITMODE_INIT);
  product.SendStartup();
  // Lets the attempts that find no registrar come to their end. The calls checked below must then
  // come from a later one, a second after the registrar is back.
  product.WaitForTasks();
  product.Register(registrar);
  clock.Advance(1000);
  product.WaitForTasks();
  EXPECT_THAT(product.calls->Take(),
              ::testing::Contains(::testing::StartsWith("RegisterCatalogs App=qiv")));
}

// Some components have work to do after each restart of the machine.
TEST_F(Starts, AreTheFirstOnesForComponentsUntilOneWasComplete) {
  const auto isFirst = [this] {
    bool isFirst = false;
    EXPECT_EQ(product.Load(), qon::sOk);
    // Connected after Load, which makes the core, and before the startup, which sends the signal.
    // The slot refers to a local variable, so the product is unloaded before the lambda returns.
    product.Core().Signals().OnStartup.Connect([&](bool isTold) { isFirst = isTold; });
    product.SendStartup();
    product.Unload();
    return isFirst;
  };
  const auto endEarly = [this] {
    EXPECT_EQ(product.Load(), qon::sOk);
    product.Unload();
  };
  // Loads without a startup must not use up the first one: after two of them the next start is
  // still told true, and the one behind it false. The second round shows that a restart of the
  // machine makes it true again.
  for (int restarts = 0; restarts < 2; ++restarts) {
    endEarly();
    endEarly();
    EXPECT_TRUE(isFirst());
    EXPECT_FALSE(isFirst());
    RestartMachine();
  }
}

struct OldSettings : Starts {
  // Three different numbers, so that one look at BackupDays tells whose settings are in force: the
  // older version's, the defaults of the new one or the user's choice.
  static constexpr std::uint32_t kOld = 41, kNew = 30, kUsers = 77;  // days of the backup

  OldSettings() {
    std::u16string data;
    product.environment->Expand(u"%Data%", data);
    upgrade::InstallDefaults(data);
  }
  std::u16string File() const {
    std::u16string root;
    product.environment->Expand(u"%ProductRoot%", root);
    return root + u"\\install.cfg";
  }
  tessel::cProductSettings Settings() {
    tessel::cProductSettings settings;
    EXPECT_EQ(product.tasks.GetProfileInfo("Product", settings), qon::sOk);
    return settings;
  }
  void ChooseBackupDays() {
    tessel::cProductSettings settings = Settings();
    // The whole record is read and stored again, so that only this field changes.
    settings.BackupDays = kUsers;
    product.tasks.SetProfileInfo("Product", settings);
  }

  // A new version is installed and loaded.
  void Install() {
    // Puts the tasks back to the saved state, so that a test can install several times in a loop.
    // The old file has to be in place before a startup or the end of install mode looks for it.
    ASSERT_GE(product.tasks.Load(installed), 0);
    // One second in file time: each installation is later than the one before.
    clock.SetTime(now += 10'000'000);
    upgrade::WriteTesselSettings(File(), upgrade::MakeOldSettings(13));
    ASSERT_EQ(product.Load(), qon::sOk);
    product.ChangeSetting(&tessel::cProductSettings::InitMode, tessel::BL_INITMODE_INIT);
  }

  // Saved before a test touches the tasks. A test that needs more in every installation changes
  // the tasks and saves them here again.
  std::string installed = product.tasks.Save();
  const Start byInstaller{.what = "by the installer", .initMode = tessel::BL_INITMODE_INIT};
};

TEST_F(OldSettings, AreTakenOverOnce) {
  Install();
  // The startup is refused until the user has taken the first steps, but the old settings are
  // already taken over by then.
  EXPECT_LT(product.SendStartup(), 0);
  EXPECT_EQ(Settings().BackupDays, kOld);
  EXPECT_EQ(Settings().ProxySettings.ProxyHost, u"proxy.example");
  // The machine restarts during the first steps.
  ChooseBackupDays();
  product.Unload();
  // Sets the installer's mode once more with the old file still in its place. A second takeover
  // would bring back 41 instead of the user's 77.
  Run(byInstaller);
  EXPECT_EQ(Settings().BackupDays, kUsers);
}

TEST_F(OldSettings, AreTakenOverThoughTheFirstStepsWereQuicker) {
  // The mode is stored before Load and no startup is sent, so ResetInitMode is the only occasion
  // for the takeover. The old record must not bring the installer's mode back either.
  tessel::cProductSettings settings = Settings();
  settings.InitMode = tessel::BL_INITMODE_INIT;
  product.tasks.SetProfileInfo("Product", settings);
  upgrade::WriteTesselSettings(File(), upgrade::MakeOldSettings(13));
  ASSERT_EQ(product.Load(), qon::sOk);
  EXPECT_EQ(product.GetService<IInitModeResetter>()->ResetInitMode(), qon::sOk);
  EXPECT_EQ(Settings().BackupDays, kOld);
  EXPECT_EQ(Settings().InitMode, 0u);
}

TEST_F(OldSettings, KeepTheUsersKeyboards) {
  const auto keyboards = [this] {
    const auto settings = product.Get<fake::Settings>().Get(u"plugins.virtual_keyboard_facade");
    std::string text;
    // Two characters for each keyboard, virtual and secured: "------" stands for three keyboards
    // with both switched off.
    for (const auto& keyboard : settings.As<product::KeyboardFacadeSettings>()->keyboards) {
      text += keyboard.isVirtualKeyboardOn ? 'V' : '-';
      text += keyboard.isSecuredKeyboardOn ? 'S' : '-';
    }
    return text;
  };
  Install();
  product.SendStartup();
  EXPECT_EQ(keyboards(), "------");
  // The end of the first steps gives keyboards their first settings, unless those of an older
  // version have been taken over, as here.
  product.GetService<IInitModeResetter>()->ResetInitMode();
  EXPECT_EQ(keyboards(), "------") << "no first settings";
}

TEST_F(OldSettings, OutliveABadMomentAtTheFirstStart) {
  using Step = std::function<void()>;
  struct Moment {
    const char* what;
    Step begin, end;
  };
  // Optional because the disk is full for as long as the object lives: begin creates it and end
  // destroys it.
  std::optional<fake::FullDisk> fullDisk;
  const std::u16string root(qon::filesystem::GetParentPath(File()));
  windows::File backup;
  const auto refuse = [this](const char* call) {
    // Copies the pointer to the name, as refuse has long returned when these steps run.
    return Moment{call, [=, this] { product.tasks.SetResult(call, qon::eLocked); },
                  [=, this] { product.tasks.SetResult(call, 0); }};
  };
  const Moment moments[] = {
      {"a program that holds the file",
       [&] { backup.Open(File(), windows::GENERIC_READ, 0, windows::OPEN_EXISTING); },
       [&] { backup.Close(); }},
      {"a full disk", [&] { fullDisk.emplace(); }, [&] { fullDisk.reset(); }},
      {"a disk that refuses a look",
       [&] {
         // The folder is moved away and a link to itself takes its name, so that following the
         // path never arrives anywhere.
         ASSERT_TRUE(windows::MoveFile(root, root + u" elsewhere"));
         product.drives.Link(root, root);
       },
       [&] {
         // The link may count as a folder or as a file, and only the fitting call removes it. It
         // has to go before the real folder gets its name back.
         ASSERT_TRUE(windows::RemoveDirectory(root) || windows::DeleteFile(root));
         ASSERT_TRUE(windows::MoveFile(root + u" elsewhere", root));
       }},
      refuse("SetProfileInfo Product"),
      refuse("GetProfileInfo Product"),
      refuse("SetProfileInfo HipsTask"),
  };
  for (const auto& [what, begin, end] : moments) {
    // A short trouble is over before the first steps, which can then finish the takeover. A long
    // one outlasts them, and the settings must come within ten minutes in the same life, without
    // another start.
    for (const bool isLong : {false, true}) {
      SCOPED_TRACE(what);
      Install();
      // Only now, since Install itself has to write the file and load the product undisturbed.
      begin();
      EXPECT_LT(product.SendStartup(), 0);
      if (!isLong) end();
      product.GetService<IInitModeResetter>()->ResetInitMode();
      product.GetService<IEula>()->Accept();
      if (isLong) {
        end();
        // Some machines run for months.
        product.Core().GetStateProvider()->OnStartupDelayedEvent();
        clock.Advance(600'000);
        product.WaitForTasks();
        EXPECT_EQ(Settings().BackupDays, kOld);
      }
      product.SendPrepareToStop();
      product.Unload();
      Run({.what = "ordinary"});
      EXPECT_EQ(Settings().BackupDays, kOld) << isLong;
    }
  }
}

// As after a silent installation on a machine that nobody uses, where a program has got stuck.
TEST_F(OldSettings, WaitAWeekForTheFirstUser) {
  for (const bool isHeldForDays : {false, true}) {
    Install();
    windows::File backup;
    ASSERT_TRUE(backup.Open(File(), windows::GENERIC_READ, 0, windows::OPEN_EXISTING));
    EXPECT_LT(product.SendStartup(), 0);
    if (!isHeldForDays) backup.Close();
    // No user comes for seven days, so install mode lasts. If the file is free, an attempt in this
    // time must succeed; if it is held, the defaults stay in force, but the old settings are not
    // given up and arrive with ResetInitMode.
    for (int day = 0; day < 7; ++day) {
      clock.Advance(24 * 60 * 60 * 1000);
      product.WaitForTasks();
    }
    EXPECT_EQ(Settings().BackupDays, isHeldForDays ? kNew : kOld);
    EXPECT_TRUE(product.Core().GetStateProvider()->IsInstallMode());
    backup.Close();
    product.GetService<IInitModeResetter>()->ResetInitMode();
    EXPECT_EQ(Settings().BackupDays, kOld);
    product.Unload();
  }
}

// Each attempt stores all settings anew: a scan that is due every day would never come. As long as
// they are due, copies of files are kept, however old they are.
TEST_F(OldSettings, HoldNothingUpWhereAGuardRefusesThemForGood) {
  Install();
  product.tasks.SetResult("SetProfileInfo HipsTask", qon::eLocked);
  product.SendStartup();
  product.GetService<IInitModeResetter>()->ResetInitMode();
  product.Core().GetStateProvider()->OnStartupDelayedEvent();
  const auto passDay = [this] {
    // Empties the record first, so that the result holds the calls of one day and nothing from the
    // start.
    product.calls->Take();
    clock.Advance(24 * 60 * 60 * 1000);
    product.WaitForTasks();
    return product.calls->Take();
  };
  // The first day may still see several attempts, so its calls are not judged.
  passDay();
  for (int day = 0; day < 2; ++day) {
    const auto calls = passDay();
    // Storing the scan's settings once a day is allowed. More would mean that the takeover is
    // still being repeated, though the guard refuses it for good.
    EXPECT_LE(std::count(calls.begin(), calls.end(), "SetProfileInfo Scan_My_Computer"), 1);
  }
  for (int day = 0; day < 3; ++day) passDay();
  // The seventh day. Copies are cleaned up again only when the old settings are no longer due, so
  // this call shows that the product has stopped waiting for them.
  EXPECT_THAT(passDay(), ::testing::Contains("CleanUpQuarantine"));
}

TEST_F(OldSettings, KeepTheUsersProgramsBesideThoseOfTheMaker) {
  constexpr std::uint32_t kTrusted = tessel::HipsApplication::kGroup | 2;
  const auto describe = [](std::vector<std::u16string> programs) {
    tessel::HipsApplication trusted{.id = kTrusted, .parentId = tessel::HipsApplication::kRootId};
    trusted.name = u"trusted";
    // Ids are given by position: the maker's list makes maker.exe 1000 and both.exe 1001, the
    // user's list makes user.exe 1000. The same number thus means different programs in the two
    // versions, and the takeover has to translate it.
    for (std::uint32_t id = 1000; const std::u16string& name : programs) {
      trusted.children.push_back({.id = id++, .parentId = kTrusted, .name = name});
    }
    tessel::CHipsSettings settings;
    settings.applications.children = {trusted};
    return settings;
  };
  product.WriteMakersRules(describe({u"maker.exe", u"both.exe"}));
  // A child may not use "user.exe", which had this id in the older version.
  tessel::cParCtlUserSettings child;
  child.applications.entries = {{.id = 1000}};
  tessel::cParCtlSettings parentalControl;
  parentalControl.users = {{u"S-1-5-21", qon::anyptr_t(child)}};
  product.tasks.SetProfileInfo("ParCtl", parentalControl);
  // Saved again, so that each Install brings back the child's limits with the old id 1000, even
  // after the first round has translated it.
  installed = product.tasks.Save();
  for (const bool isHeld : {true, false}) {
    Install();
    tessel::RegistryKey old = upgrade::MakeOldSettings(16);
    WriteRecord(describe({u"user.exe", u"both.exe"}),
                *old.Open(u"Product\\profiles\\Hips\\settings"));
    upgrade::WriteTesselSettings(File(), old);
    windows::File backup;
    if (isHeld) backup.Open(File(), windows::GENERIC_READ, 0, windows::OPEN_EXISTING);
    product.SendStartup();
    product.GetService<IInitModeResetter>()->ResetInitMode();
    product.Core().GetStateProvider()->OnStartupDelayedEvent();
    backup.Close();
    clock.Advance(600'000);
    // The later starts must change nothing: a takeover that is repeated would add programs twice
    // or move their ids.
    for (int starts = 0; starts < 3; ++starts) {
      product.SendStartup();
      tessel::CHipsSettings settings;
      EXPECT_EQ(product.tasks.GetProfileInfo("Hips", settings), 0);
      // The expected id is asked of the application control, as the test cannot know which number
      // a program gets in the new version.
      const auto idOf = [this](const std::u16string& program) {
        std::uint32_t id = 0;
        product.Get<fake::ApplicationControl>().GetApplicationId(program, id);
        return id;
      };
      std::vector<std::u16string> names;
      for (const auto& group : settings.applications.children) {
        for (const auto& program : group.children) {
          names.push_back(program.name);
          EXPECT_EQ(program.id, idOf(program.name));
        }
      }
      EXPECT_EQ(product.tasks.GetProfileInfo("ParCtl", parentalControl), 0);
      const auto* limits = parentalControl.users.at(0).settings.As<tessel::cParCtlUserSettings>();
      ASSERT_EQ(limits->applications.entries.size(), 1u);
      // If the entry had kept its 1000, the child would be barred from whatever program has this
      // id now.
      EXPECT_EQ(limits->applications.entries[0].id, idOf(u"user.exe"));
      // Exactly these three: both.exe is in both lists and must appear once.
      EXPECT_THAT(names, ::testing::UnorderedElementsAre(u"maker.exe", u"both.exe", u"user.exe"));
      product.Unload();
      ASSERT_EQ(product.Load(), qon::sOk);
    }
    product.Unload();
  }
}

TEST_F(OldSettings, LeaveWhatTheUserHasSetSince) {
  const auto getHips = [this] {
    tessel::CHipsSettings hips;
    EXPECT_EQ(product.tasks.GetProfileInfo("Hips", hips), qon::sOk);
    return hips;
  };
  const auto getKeyboard = [this] {
    const auto settings = product.Get<fake::Settings>().Get(kKeyboardService);
    const auto& keyboard = settings.As<product::KeyboardFacadeSettings>()->keyboards[1];
    // Both switches in one number: 2 for the virtual keyboard, 1 for the secured one. The user's
    // choice below is 2, the first settings of the product are 1 and the old ones 0.
    return keyboard.isVirtualKeyboardOn * 2u + keyboard.isSecuredKeyboardOn;
  };
  const auto setKeyboards = [this](product::KeyboardSettings keyboard) {
    const product::KeyboardFacadeSettings settings{{3, keyboard}};
    product.Get<fake::Settings>().Set(kKeyboardService, qon::anyptr_t(settings));
  };
  const struct {
    const char* what;
    std::function<void()> change;
    std::function<std::uint32_t()> get;
    // What get must return in the end: old if the user has left this setting alone, users if he
    // has changed it.
    std::uint32_t old, users;
  } kCases[] = {
      {"the product's settings", [&] { ChooseBackupDays(); }, [&] { return Settings().BackupDays; },
       kOld, kUsers},
      {"the switch of a guard", [&] { product.tasks.EnableProfile("HipsTask", false, true); },
       [&] { return product.tasks.Profile("HipsTask").m_cfg.enabled; }, 1, 0},
      {"a guard's settings",
       [&] {
         tessel::CHipsSettings hips = getHips();
         hips.option12 = 99;
         product.tasks.SetProfileInfo("Hips", hips);
       },
       [&] { return getHips().option12; }, 11, 99},
      {"keyboards", [&] { setKeyboards({.isVirtualKeyboardOn = true}); }, getKeyboard, 0, 2},
  };
  // Each round changes one setting and then looks at all four, so that a change to one must not
  // keep the others from being taken over.
  for (const auto& changed : kCases) {
    setKeyboards({});
    Install();
    tessel::RegistryKey settings = upgrade::MakeOldSettings(13);
    // Switched on in the old file, so that the user's "off" can be told from what the takeover
    // would bring.
    settings.Open(u"Product\\profiles\\HipsTask")
        ->SetValue(u"enabled", tessel::SettingsValue::Number(1));
    upgrade::WriteTesselSettings(File(), settings);
    // Takes back the mark of an earlier round. Otherwise the product would hold the keyboards for
    // already set and skip its first settings.
    SetPersistentValue(OpenPersistentValue<bool>(product.Core().GetService<IPersistentStorage>(),
                                                 "", kAreKeyboardsSet, false),
                       false);
    // The second attempt fails, too.
    for (const bool isFirst : {true, false}) {
      windows::File backup;
      ASSERT_TRUE(backup.Open(File(), windows::GENERIC_READ, 0, windows::OPEN_EXISTING));
      product.SendStartup();
      product.GetService<IInitModeResetter>()->ResetInitMode();
      if (isFirst) {
        EXPECT_EQ(getKeyboard(), 1u) << "the first settings are the product's own";
        changed.change();
      }
      product.SendPrepareToStop();
      product.Unload();
      clock.SetTime(now += qon::in_file_time::kDay);
      ASSERT_EQ(product.Load(), qon::sOk);
    }
    product.Unload();
    Run({.what = "ordinary"});
    for (const auto& [what, change, get, old, users] : kCases) {
      // Compares the pointers, not the texts. This works because both come from the same array,
      // where each row has a literal of its own.
      EXPECT_EQ(get(), what == changed.what ? users : old) << what << " after " << changed.what;
    }
  }
}

TEST_F(OldSettings, GiveWayToDefaultsAndToTime) {
  using qon::in_file_time::kDay;
  const struct {
    const char* what;
    std::function<void()> change;
    // How far the clock moves between the first life and the next one.
    std::uint64_t time;
    // With 1 only the first startup is refused. With 2 a whole further life after the pause is
    // refused as well, before the last one is allowed to succeed.
    int refusals;  // at so many starts
    std::uint32_t days;
    // Decides between two rows with the same four days: a refused start that lasts one minute
    // keeps the old settings due, one of five minutes gives them up for the defaults.
    int minutes = 1;  // of the second refusal
  } kCases[] = {
      {"nothing", [] {}, 2 * kDay, 2, kOld},
      {"defaults that are restored", [&] { product.GetService<IResetSettings>()->Reset(u"S-1"); },
       0, 1, kNew},
      {"defaults that an older version has restored",
       [&] {
         // Opened while the core still offers its services, but written after the stop is
         // prepared. With this value replaced, the old settings must not be taken over any more.
         const auto left = OpenPersistentValue<qon::Blob>(
             product.Core().GetService<IPersistentStorage>(), "", "SettingsLeft", {}, kSecret);
         product.SendPrepareToStop();
         SetPersistentValue(left, qon::Blob(1));
       },
       0, 1, kNew},
      {"four days without a start", [] {}, 4 * kDay, 1, kOld},
      {"a service that comes late at each start", [] {}, 4 * kDay, 2, kOld},
      {"a start after four days that is in vain", [] {}, 4 * kDay, 2, kNew, 5},
      {"a clock that is set back", [] {}, 0 - 30 * kDay, 2, kOld},
  };
  for (const auto& [what, change, time, refusals, days, minutes] : kCases) {
    Install();
    product.tasks.SetResult("SetProfileInfo Product", qon::eLocked);
    EXPECT_LT(product.SendStartup(), 0);
    if (refusals == 1) product.tasks.SetResult("SetProfileInfo Product", 0);
    // Runs while the product is still loaded, since some changes call its services.
    change();
    product.Unload();
    // The time is unsigned and wraps around: adding 0 - 30 * kDay takes thirty days away from now.
    clock.SetTime(now += time);
    if (refusals == 2) Run({.what = "refused", .minutes = minutes});
    product.tasks.SetResult("SetProfileInfo Product", 0);
    Run({.what = "ordinary"});
    EXPECT_EQ(Settings().BackupDays, days) << what;
  }
}

}  // namespace
}  // namespace bl
