// An older version is replaced on an ordinary day: a backup program holds a file, and a service of
// the host comes late. Two days later everything is as the user had it, or has set it since.
#include <gmock/gmock.h>

#include "ferrin/src/bl_fe/testing/test_product.h"
#include "platform/product/keyboard_settings.h"
#include "platform/product/settings_export.h"
#include "platform/product/tasks.h"
#include "platform/qon/accounts.h"
#include "platform/qon/persistent_data.h"
#include "platform/qon/settings_manager.h"
#include "platform/tessel/records/banking_settings.h"
#include "platform/tessel/records/parental_control.h"
#include "platform/tessel/records/product_settings.h"
#include "platform/testing/application_control.h"
#include "platform/testing/clock.h"
#include "platform/testing/full_disk.h"
#include "platform/testing/settings.h"
#include "platform/testing/settings_export.h"
#include "platform/windows/file.h"
#include "qon/utf.h"
#include "upgrade/testing/old_settings.h"
#include "wud_platform/bl/interfaces/eula.h"
#include "wud_platform/bl/interfaces/init_mode_resetter.h"
#include "wud_platform/bl/interfaces/virtual_and_secured_keyboard.h"

namespace bl {
namespace {

using tessel::CHipsSettings;
using tessel::HipsApplication;
using ::testing::ElementsAre;

constexpr std::uint32_t kTrusted = HipsApplication::kGroup | 2, kBlocked = kTrusted + 1;
// In milliseconds, as the clock takes them.
constexpr std::uint32_t kDay = 24 * 60 * 60 * 1000;

// The ids run on from the trusted programs to the blocked ones, because both calls of the lambda
// share the counter. With own.exe and virus.exe trusted and game.exe blocked, game.exe gets 1002,
// the number that InstallOver uses in the rule and in the child's limit.
CHipsSettings Programs(std::vector<std::u16string> trusted, std::vector<std::u16string> blocked) {
  CHipsSettings settings;
  std::uint32_t id = 1000;  // the application control counts from there, too
  const auto add = [&](std::uint32_t group, const char16_t* name, const auto& programs) {
    HipsApplication& added = settings.applications.children.emplace_back();
    added = {.id = group, .parentId = HipsApplication::kRootId, .name = name};
    for (const std::u16string& program : programs) {
      added.children.push_back({.id = id++, .parentId = group, .name = program});
    }
  };
  add(kTrusted, u"ZTAppTrusted", trusted);
  add(kBlocked, u"ZTAppUntrusted", blocked);
  return settings;
}

tessel::OrvikTaskSettings Bank(std::u16string name) {
  return {.users = {{.sites = {{.text1 = std::move(name)}}, .userId = u"S-1-5-21"}}};
}

// A test makes the product with emplace, lays the older version's settings under it with
// InstallOver, and then takes it through lives with Start and LiveAndStop. The product object
// stays between lives, and with it the stored settings, so they can be read after Unload.
struct Upgrades : testing::Test {
  // A service that the host lacks until it is given back.
  template <class I>
  std::function<void()> TakeAway(qon::ClassId clsid = 0) {
    // The function that is returned keeps the service alive and registers the very same object
    // again, so its state is not lost. It works on the current product and must be called before
    // that is replaced.
    qon::objptr_t<I> service;
    product->Locator()->GetService(I::iid, clsid, service.RefVoid());
    EXPECT_TRUE(service);
    product->Register(I::iid, nullptr, clsid);
    return [=, this] { product->Register(service, clsid); };
  }
  std::u16string Expand(const char16_t* path) {
    std::u16string expanded;
    product->environment->Expand(path, expanded);
    return expanded;
  }
  // A profile that cannot be read fails the test, and the caller goes on with default values.
  template <class Settings>
  Settings SettingsOf(const char* profile) {
    Settings settings;
    EXPECT_EQ(product->tasks.GetProfileInfo(profile, settings), 0);
    return settings;
  }

  // Must come before Start, and before the files are held, since it writes them. The user's wishes
  // are spread over several places on purpose: the old settings tree, the keyboard settings, the
  // current Hips profile and the parental control.
  void InstallOver(int version) {
    // The maker trusts virus.exe at first and blocks maker.exe. The old settings trust virus.exe
    // as well, so that is no choice of the user's, whereas own.exe is found only in the user's
    // lists.
    product->WriteMakersRules(Programs({u"virus.exe"}, {u"maker.exe"}));
    upgrade::InstallDefaults(Expand(u"%Data%"));
    tessel::RegistryKey old = upgrade::MakeOldSettings(version);
    CHipsSettings hips = Programs({u"own.exe", u"virus.exe"}, {u"game.exe"});
    hips.option12 = 11;
    // The id is that of game.exe in the old numbering. It has to be translated, since the new
    // application control may number the same program differently.
    hips.rules = {{.id = 7, .flags = 3, .applicationId = 1002, .resourceId = 1}};
    WriteRecord(hips, *old.Open(u"Product\\profiles\\Hips\\settings"));
    WriteRecord(Bank(u"bank.example"),
                old.Create(u"Product\\profiles\\Protection\\profiles\\Orvik\\settings"));
    old.Create(u"Product\\profiles\\Backup$mine");
    // Written when all additions to the tree have been made; later ones would not get into the
    // file.
    upgrade::WriteTesselSettings(Expand(u"%ProductRoot%\\install.cfg"), old);

    // By themselves these would be secured: the older version's user has switched that off.
    product->Get<fake::Settings>().Set(
        kKeyboardService, qon::anyptr_t(product::KeyboardFacadeSettings{.keyboards = {{}, {}}}));
    // The host brings those of the parental control over by itself, with the ids that programs had:
    // before the first start, or when it is asked for settings.
    product->tasks.SetProfileInfo("Hips", Programs({u"maker.exe"}, {}));
    tessel::cParCtlUserSettings child;
    child.applications.entries = {{.id = 1002}};
    child.webFilter.urlCategories = {2};
    tessel::cParCtlSettings parentalControl;
    parentalControl.users = {{u"S-1-5-21", qon::anyptr_t(child)}};
    // Versions 14 and 16 have the child's limits in the profile from the beginning, 13 and 15 hand
    // them out through the exporter. So both ways are taken when the versions are run through.
    if (version % 2 == 0) {
      product->tasks.SetProfileInfo("ParCtl", parentalControl);
    } else {
      product->Get<fake::SettingsExporter>().configuration->monitoringTasks[u"ParCtl"] = {
          .enabled = true, .settings = qon::anyptr_t(parentalControl)};
    }
    // Read, changed and written back, so that only the init mode differs from what is stored.
    tessel::cProductSettings settings = SettingsOf<tessel::cProductSettings>("Product");
    settings.InitMode = tessel::BL_INITMODE_INIT | tessel::BL_INITMODE_UPGRADE;
    product->tasks.SetProfileInfo("Product", settings);
  }

  void Start() {
    EXPECT_EQ(product->Load(), qon::sOk);
    // A refusal to start the tasks is no failure of the test: the init mode is reset and the start
    // goes on.
    if (product->tasks.Start() < 0) product->GetService<IInitModeResetter>()->ResetInitMode();
    product->GetService<IEula>()->Accept();
    product->Core().GetStateProvider()->OnStartupDelayedEvent();
    product->WaitForTasks();
  }
  // The day passes first, so that work put off to a timer can be done in this life. The product
  // hears of the stop before it is unloaded.
  void LiveAndStop() {
    clock.Advance(kDay);
    product->WaitForTasks();
    product->SendPrepareToStop();
    product->Unload();
  }

  // One line for each area. Programs are found by the ids that the application control has for
  // them.
  std::vector<std::string> Describe() {
    std::vector<std::string> lines;
    const auto hips = SettingsOf<CHipsSettings>("Hips");
    // From the ids that the application control uses now to names. An id that was carried over
    // without translation finds an empty name or that of another program, and the line differs
    // from the expected one.
    std::map<std::uint64_t, std::u16string> names;
    for (const HipsApplication& group : hips.applications.children) {
      // Sorted, so that the order in which programs were added does not matter.
      std::set<std::u16string> programs;
      for (const HipsApplication& program : group.children) {
        std::uint32_t id = 0;
        product->Get<fake::ApplicationControl>().GetApplicationId(program.name, id);
        names[id] = program.name;
        programs.insert(program.name);
      }
      std::string& line = lines.emplace_back(qon::ToUtf8(group.name) + ":");
      for (const std::u16string& program : programs) line += ' ' + qon::ToUtf8(program);
    }
    for (const tessel::HipsRule& rule : hips.rules) {
      lines.push_back("a rule for " + qon::ToUtf8(names[rule.applicationId]));
    }
    lines.push_back("option " + std::to_string(hips.option12));
    for (const auto& user : SettingsOf<tessel::cParCtlSettings>("ParCtl").users) {
      const auto& limits = *user.settings.As<tessel::cParCtlUserSettings>();
      for (const auto& program : limits.applications.entries) {
        lines.push_back("a child's limit for " + qon::ToUtf8(names[program.id]));
      }
      for (const std::uint32_t kind : limits.webFilter.urlCategories) {
        lines.push_back("no sites of kind " + std::to_string(kind));
      }
    }
    for (const auto& user : SettingsOf<tessel::OrvikTaskSettings>("Orvik").users) {
      for (const auto& site : user.sites) lines.push_back(qon::ToUtf8(site.text1));
    }
    const auto keyboards = product->Get<fake::Settings>().Get(kKeyboardService);
    for (const auto& keyboard : keyboards.As<product::KeyboardFacadeSettings>()->keyboards) {
      // Adds a line only for a keyboard that is secured. The expected list has none, so one that
      // was switched on against the user's wish shows up as an extra line.
      if (keyboard.isSecuredKeyboardOn) lines.push_back("a secured keyboard");
    }
    const auto settings = SettingsOf<tessel::cProductSettings>("Product");
    lines.push_back("backup copies for " + std::to_string(settings.BackupDays) + " days");
    return lines;
  }

  fake::StoppedClock clock;
  std::optional<TestProduct> product;
};

TEST_F(Upgrades, KeepEverythingThoughAFileIsHeldAndAServiceIsLate) {
  const char16_t* const kFiles[] = {u"%ProductRoot%\\install.cfg", u"%Bases%\\hipsdb5.xml",
                                    u"%Data%\\14.0.1.610.cfg"};
  // Each entry takes something away when called and answers with the function that gives it back.
  const std::pair<const char*, std::function<std::function<void()>()>> kServices[] = {
      {"application control", [this] { return TakeAway<product::IApplicationManager>(); }},
      {"exporter", [this] { return TakeAway<product::ITesselSettingsExporter>(); }},
      {"settings", [this] { return TakeAway<qon::ISettingsManager>(); }},
      {"accounts", [this] { return TakeAway<qon::IUserAccountInfo>(); }},
      {"tasks", [this] { return TakeAway<product::IMonitoringTaskManager>(); }},
      {"keyboards",
       [this] {
         // The settings service stays here and refuses only the keyboards' entry, as if it were
         // locked.
         product->Get<fake::Settings>().Refuse(kKeyboardService, qon::eLocked);
         return [this] { product->Get<fake::Settings>().Refuse(kKeyboardService, qon::sOk); };
       }},
  };
  const bool isPatient = std::getenv("SLOW_TESTS");
  int life = 0;
  // Four versions, three files and six services make 72 lives. Without SLOW_TESTS every fourth is
  // run, which is 18.
  for (int version = 13; version <= 16; ++version) {
    for (const char16_t* const file : kFiles) {
      for (const auto& [service, takeAway] : kServices) {
        // The others come when there is time for them.
        if (++life % 4 != 0 && !isPatient) continue;
        SCOPED_TRACE(std::to_string(version) + " " + qon::ToUtf8(file) + " " + service);
        product.emplace();
        InstallOver(version);
        windows::File backup;
        // Share mode 0 keeps everybody else from opening the file until it is closed. It must
        // exist already, hence after InstallOver.
        EXPECT_TRUE(backup.Open(Expand(file), windows::GENERIC_READ, 0, windows::OPEN_EXISTING));
        // Taken away before the first start, so that the product has to begin the upgrade without
        // it.
        const auto giveBack = takeAway();
        Start();
        // For a minute both the file and the service are out of reach. They come back without a
        // new start, and the rest of the day must be enough to catch up.
        clock.Advance(60'000);
        backup.Close();
        giveBack();
        // The first update moves programs. That is no wish of the user's.
        product->WriteMakersRules(Programs({u"maker.exe"}, {u"virus.exe"}));
        product->FinishUpdate(tessel::kTaskCompleted);
        // In every eighth life the user picks another bank after the upgrade has begun. The old
        // value must not come over the new one, neither now nor at the later starts.
        const bool hasChosen = life % 8 == 0;
        if (hasChosen) product->tasks.SetProfileInfo("Orvik", Bank(u"since.example"));
        LiveAndStop();
        // Two more lives, in which a transfer that was repeated by mistake would undo or double
        // something.
        for (int day = 0; day < 2; ++day) {
          Start();
          LiveAndStop();
        }
        // The update decides on virus.exe, which ends up blocked; own.exe and game.exe stay where
        // the user had them. The rule and the child's limit, both stored with 1002, must still
        // lead to game.exe.
        EXPECT_THAT(
            Describe(),
            ElementsAre("ZTAppTrusted: maker.exe own.exe", "ZTAppUntrusted: game.exe virus.exe",
                        "a rule for game.exe", "option 11", "a child's limit for game.exe",
                        "no sites of kind 2", hasChosen ? "since.example" : "bank.example",
                        "backup copies for 41 days"));
        product.reset();
      }
    }
  }
}

// Where the application control does not run, a child's limits would keep all else from the user.
TEST_F(Upgrades, BringAllElseBeforeTheLimitsForPrograms) {
  product.emplace();
  InstallOver(15);
  // The function is not called in this test, so the application control is missing to the end.
  const auto giveBack = TakeAway<product::IApplicationManager>();
  Start();
  EXPECT_EQ(SettingsOf<tessel::cProductSettings>("Product").BackupDays, 41u);
  EXPECT_EQ(SettingsOf<CHipsSettings>("Hips").option12, 11u);
  tessel::cProfileTree backup;
  // A profile under a name of its own has to come over like the others.
  EXPECT_EQ(product->tasks.GetProfileInfo("Backup$mine", backup), 0);
  LiveAndStop();
}

TEST_F(Upgrades, KeepEverythingWhereASlowStartFollowsWeeksOff) {
  product.emplace();
  InstallOver(14);
  // The time passes between the installation and the first start, so whatever counts from the
  // installation is 20 days old by then.
  clock.Advance(20 * kDay);
  const auto giveBack = TakeAway<product::ITesselSettingsExporter>();
  Start();
  clock.Advance(10 * 60'000);
  product->WaitForTasks();
  // Ten minutes after the start, and with no new start to follow: the product has to take up the
  // upgrade again by itself.
  giveBack();
  LiveAndStop();
  EXPECT_EQ(SettingsOf<tessel::cProductSettings>("Product").BackupDays, 41u);
}

TEST_F(Upgrades, KeepEverythingWhereTheFirstStartHasAFullDisk) {
  product.emplace();
  InstallOver(14);
  const auto giveBack = TakeAway<product::ITesselSettingsExporter>();
  {
    // The disk is full only within this block, that is, during the first start.
    const fake::FullDisk disk;
    Start();
  }
  clock.Advance(60'000);
  product->SendPrepareToStop();
  product->Unload();
  // Given back between two lives, so it is the second start that finds both the service and room
  // on the disk.
  giveBack();
  Start();
  LiveAndStop();
  EXPECT_EQ(SettingsOf<tessel::cProductSettings>("Product").BackupDays, 41u);
}

}  // namespace
}  // namespace bl
