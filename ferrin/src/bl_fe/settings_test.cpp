// What the user sets, beyond the component that it is for: over a restart of the product, and when
// he takes everything back.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <thread>

#include "ferrin/src/bl_fe/testing/test_product.h"
#include "platform/product/keyboard_settings.h"
#include "platform/tessel/records/banking_settings.h"
#include "platform/tessel/records/hips_settings.h"
#include "platform/tessel/records/parental_control.h"
#include "platform/tessel/records/product_settings.h"
#include "platform/tessel/structure.h"
#include "platform/testing/application_control.h"
#include "platform/testing/clock.h"
#include "platform/testing/settings.h"
#include "platform/windows/last_error.h"
#include "upgrade/testing/old_settings.h"
#include "wud_platform/bl/interfaces/password_handler.h"
#include "wud_platform/bl/interfaces/product_settings_upgrader.h"
#include "wud_platform/bl/interfaces/proxy_provider.h"
#include "wud_platform/bl/interfaces/reset_settings.h"
#include "wud_platform/src/bl_lib/logic/settings/password_hash.h"

namespace bl {
namespace {

// A started product on a clock that the tests move by hand. Restart unloads and loads the same
// TestProduct, so what the machine has stored is still there, while services have to be fetched
// anew.
class UserSettings : public ::testing::Test {
 protected:
  UserSettings() { Start(); }
  void Start() {
    EXPECT_EQ(product.Load(), qon::sOk);
    EXPECT_EQ(product.tasks.Start(), 0);
  }
  // Services that a test still holds belong to the product that is unloaded here; the tests below
  // set such pointers to null first.
  void Restart() {
    product.SendPrepareToStop();
    product.Unload();
    Start();
  }
  std::u16string Proxy() {
    ProxySettings settings;
    product.GetService<IProxySettings>()->GetProxySettings(&settings);
    return settings.host;
  }
  // The type has to be the one that the profile stores. A failure is noted but does not end the
  // test, which then goes on with default values.
  template <class Settings>
  Settings SettingsOf(const char* profile) {
    Settings settings;
    EXPECT_EQ(product.tasks.GetProfileInfo(profile, settings), 0);
    return settings;
  }

  // Declared before the product, so that the clock stands still before the product is made and
  // until after it is destroyed.
  fake::StoppedClock clock;
  TestProduct product;
};

TEST_F(UserSettings, OutliveARestartAndEndWithAReset) {
  // Taken before anything is changed, for the comparison of the whole record at the end.
  const auto installed = SettingsOf<tessel::cProductSettings>("Product");
  product.Get<fake::Settings>().Set(u"bl.ProxySettingsProvider",
                                    qon::anyptr_t(ProxySettings{.host = u"proxy"}));
  // Two users, because the reset below is made for S-1: his entry has to go and that of S-2 has to
  // stay.
  product.tasks.SetProfileInfo(
      "Orvik", tessel::OrvikTaskSettings{.users = {{.userId = u"S-1"}, {.userId = u"S-2"}}});
  product.GetService<IPasswordHandler>()->UpdatePasswordSettings(
      {.enabled = true, .password = u"open"});
  Restart();
  EXPECT_EQ(Proxy(), u"proxy");
  EXPECT_EQ(product.GetService<IPasswordHandler>()->CheckPassword(u"open"), qon::sOk);

  product.GetService<IResetSettings>()->Reset(u"S-1");
  EXPECT_EQ(Proxy(), u"");
  // A wrong password is the sharper question here: the answer says that no password is asked for
  // at all, not that this one is right.
  EXPECT_EQ(product.GetService<IPasswordHandler>()->CheckPassword(u"wrong"),
            IPasswordHandler::kProtectionOff);
  const auto banking = SettingsOf<tessel::OrvikTaskSettings>("Orvik");
  ASSERT_EQ(banking.users.size(), 1u);
  EXPECT_EQ(banking.users[0].userId, u"S-2");
  EXPECT_TRUE(tessel::IsEqual(SettingsOf<tessel::cProductSettings>("Product"), installed));
}

TEST_F(UserSettings, KeyboardsThatComeLateAreTheUsersAtOnce) {
  constexpr const char16_t* kKeyboards = u"plugins.virtual_keyboard_facade";
  auto& manager = product.Get<fake::Settings>();
  // Waits for the tasks, so that the product's own reaction to the new settings is over before a
  // test looks at them.
  const auto set = [&](bool isVirtualKeyboardOn) {
    product::KeyboardFacadeSettings settings;
    settings.keyboards = {{.isVirtualKeyboardOn = isVirtualKeyboardOn}};
    manager.Set(kKeyboards, qon::anyptr_t(settings));
    product.WaitForTasks();
  };
  const auto get = [&] {
    return manager.Get(kKeyboards).As<product::KeyboardFacadeSettings>()->keyboards.at(0);
  };
  clock.Advance(3'600'000);
  set(true);
  // The same value is set twice with opposite results. The first settings to arrive are put back
  // to off; the second count as the user's choice and stay, also after the clock has moved on.
  EXPECT_FALSE(get().isVirtualKeyboardOn) << "first settings";
  set(true);
  clock.Advance(3'600'000);
  EXPECT_TRUE(get().isVirtualKeyboardOn);

  // The reset fails and says so. It must not be made up for later: the user switches the keyboard
  // on again before the refusal is lifted, and that choice has to stand.
  manager.Refuse(kKeyboards, qon::eLocked);
  EXPECT_EQ(product.GetService<IResetSettings>()->Reset(u"S-1"), qon::eLocked);
  set(true);
  manager.Refuse(kKeyboards, 0);
  clock.Advance(3'600'000);
  EXPECT_TRUE(get().isVirtualKeyboardOn) << "he has chosen again";

  // The registry cannot be read during this start, so the product cannot learn that the user has
  // chosen before. It must not take his settings for the first ones and switch the keyboard off.
  product.machine->registryErrors[u"HKEY_LOCAL_MACHINE\\Software"] = windows::ERROR_ACCESS_DENIED;
  Restart();
  product.machine->registryErrors.clear();
  clock.Advance(3'600'000);
  EXPECT_TRUE(get().isVirtualKeyboardOn) << "nobody knew at the start that he has chosen";
}

// The application control gives programs new ids each time.
TEST_F(UserSettings, LimitAChildsProgramsWhateverBecomesOfThoseOfOthers) {
  using tessel::HipsApplication;
  constexpr std::uint32_t kTrusted = HipsApplication::kGroup | 2;
  // Asks for the id that is valid now. The checks call it again after each step, since an id
  // remembered from before may have changed.
  const auto idOf = [this](const std::u16string& name) {
    std::uint32_t id = 0;
    product.Get<fake::ApplicationControl>().GetApplicationId(name, id);
    return id;
  };
  // Builds the smallest tree that the settings allow for: the root, one group below it, and one
  // program in that group.
  const auto describe = [](const std::u16string& program, std::uint32_t id) {
    tessel::CHipsSettings settings;
    settings.applications.children = {
        {.id = kTrusted, .parentId = HipsApplication::kRootId, .name = u"ZTAppTrusted"}};
    settings.applications.children[0].children = {
        {.id = id, .parentId = kTrusted, .name = program}};
    return settings;
  };
  // Three sources name programs by ids: the maker's rules with 5, the user's settings with the id
  // valid here, and the exported file with 1000. The foreign ids must not displace the one by
  // which the child's limit is kept.
  product.WriteMakersRules(describe(u"maker.exe", 5));
  product.tasks.SetProfileInfo("Hips", describe(u"game.exe", idOf(u"game.exe")));
  tessel::cParCtlUserSettings child;
  child.applications.entries = {{.id = idOf(u"game.exe")}};
  tessel::cParCtlSettings parentalControl;
  parentalControl.users = {{u"S-1-5-21", qon::anyptr_t(child)}};
  product.tasks.SetProfileInfo("ParCtl", parentalControl);
  tessel::RegistryKey exported = upgrade::MakeOldSettings(16);
  WriteRecord(describe(u"other.exe", 1000), *exported.Open(u"Product\\profiles\\Hips\\settings"));
  product.drives.MakeFolder(u"C:\\Exported");
  upgrade::WriteTesselSettings(u"C:\\Exported\\settings.cfg", exported);

  tessel::CHipsSettings defaults;
  const auto look = [&] {
    product.tasks.GetSettingsByLevel("Hips", tessel::kSettingsRecommended, false, defaults);
  };
  const std::pair<const char*, std::function<void()>> kSteps[] = {
      {"looks at the defaults", look},
      {"restores them", [&] { look(), product.tasks.SetProfileInfo("Hips", defaults); }},
      {"saves a window in which they were looked at",
       [&] {
         // The window is read before the defaults are looked at and saved after it, so it brings
         // back ids from before that look.
         const auto window = SettingsOf<tessel::CHipsSettings>("Hips");
         look();
         product.tasks.SetProfileInfo("Hips", window);
       }},
      {"imports settings",
       [&] {
         const auto upgrader = product.GetService<IProductSettingsUpgrader>();
         EXPECT_EQ(upgrader->Upgrade(u"C:\\Exported\\settings.cfg", 2), qon::sOk);
       }},
      {"restarts the machine", [&] { Restart(); }},
  };
  // On the second day each step also meets what the import and the restart of the first have left
  // behind.
  for (int day = 0; day < 2; ++day) {
    for (const auto& [what, step] : kSteps) {
      step();
      const auto now = SettingsOf<tessel::cParCtlSettings>("ParCtl");
      const auto* limits = now.users.at(0).settings.As<tessel::cParCtlUserSettings>();
      ASSERT_EQ(limits->applications.entries.size(), 1u) << what;
      // The limit was set with an id and no name. It has to follow the program to whatever id it
      // has by now.
      EXPECT_EQ(limits->applications.entries[0].id, idOf(u"game.exe")) << what;
      const auto hips = SettingsOf<tessel::CHipsSettings>("Hips");
      // Holds for any program that a step has brought along, such as other.exe: its id has to be
      // the local one and not the 1000 of the file.
      for (const auto& program : hips.applications.children.at(0).children) {
        EXPECT_EQ(program.id, idOf(program.name)) << what;
      }
    }
  }
}

// It stores all settings as it has read them.
TEST_F(UserSettings, APasswordOutlivesAWindowFromBeforeIt) {
  // Both answers are needed. The refusal of a wrong password shows that the protection is on; with
  // it off the answer would be kProtectionOff.
  const auto isGuardedBy = [this](const char16_t* password) {
    const auto handler = product.GetService<IPasswordHandler>();
    return handler->CheckPassword(u"wrong") == qon::sFalse &&
           handler->CheckPassword(password) == qon::sOk;
  };
  // The first window dates from before any password, the second from the time of the first one. So
  // saving must neither switch the protection off nor bring the old password back.
  for (const char16_t* password : {u"first", u"second"}) {
    auto window = SettingsOf<tessel::cProductSettings>("Product");
    product.GetService<IPasswordHandler>()->UpdatePasswordSettings(
        {.enabled = true, .password = password});
    // A change of the user's own shows that the window is really stored and not dropped as a whole
    // to save the password.
    window.BackupDays = 5;
    EXPECT_EQ(product.tasks.SetProfileInfo("Product", window), 0);
    EXPECT_EQ(SettingsOf<tessel::cProductSettings>("Product").BackupDays, 5u);
    EXPECT_TRUE(isGuardedBy(password));
  }
  // Not Restart, which would start the tasks as well: the password has to count as soon as the
  // product is loaded.
  product.SendPrepareToStop();
  product.Unload();
  ASSERT_EQ(product.Load(), qon::sOk);
  EXPECT_TRUE(isGuardedBy(u"second")) << "the product has not started yet";
}

TEST_F(UserSettings, APasswordThatIsSwitchedOffIsNotAskedForAnyMore) {
  const auto isOff = [this] {
    return product.GetService<IPasswordHandler>()->CheckPassword(u"wrong") ==
           IPasswordHandler::kProtectionOff;
  };
  auto handler = product.GetService<IPasswordHandler>();
  handler->UpdatePasswordSettings({.enabled = true, .password = u"first"});
  // Read while the first password was in force, so the record still says that the protection is
  // on.
  const auto window = SettingsOf<tessel::cProductSettings>("Product");
  handler->UpdatePassword(u"second");
  handler->DisablePasswordProtection();
  EXPECT_TRUE(isOff());
  EXPECT_EQ(product.tasks.SetProfileInfo("Product", window), 0);
  EXPECT_TRUE(isOff()) << "a window from before it was saved";
  // The service has to be let go before its product is unloaded.
  handler = nullptr;
  Restart();
  EXPECT_TRUE(isOff());
}

// He installs the same configuration each time.
TEST_F(UserSettings, AnAdministratorsPasswordCountsAgainOnceItsRemovalIsLongAgo) {
  // Read once and installed unchanged both times, so the second pass brings exactly the password
  // that was removed in the first.
  auto configuration = SettingsOf<tessel::cProductSettings>("Product");
  configuration.EnablePswrdProtect = 1;
  configuration.m_PrtctPassword = HashPassword(u"admin");
  for (int time = 0; time < 2; ++time) {
    product.WaitForTasks();  // they may store settings, too
    EXPECT_EQ(product.tasks.SetProfileInfo("Product", configuration), 0);
    product.WaitForTasks();
    const auto handler = product.GetService<IPasswordHandler>();
    EXPECT_EQ(handler->CheckPasswordForArea(u"wrong", "Uninstall"), qon::sFalse) << time;
    EXPECT_EQ(handler->CheckPasswordForArea(u"admin", "Uninstall"), qon::sOk) << time;
    handler->DisablePasswordProtection();
    // This is what sets the case apart from an old window: there the clock stands still between
    // the removal and the saving, here it moves by 7'200'000, and the same record counts again.
    clock.Advance(2 * 3600'000);
  }
}

using UserSettingsThreads = UserSettings;

// Two threads read and save whole records while the password changes. Each save carries the
// password as it was read, which may be out of date by then, and the last word must still be that
// of the password service.
TEST_F(UserSettingsThreads, APasswordIsNotOvertakenByWindowsThatAreSavedMeanwhile) {
  // But not for ever: whoever tells of changes goes on as long as others add some.
  const auto saveAllTheTime = [this](const std::atomic<bool>& isOver) {
    for (int saves = 0; saves < 300 && !isOver; ++saves) {
      auto window = SettingsOf<tessel::cProductSettings>("Product");
      // Runs through 1 to 30, so that each save changes something: 7 becomes 8, and 30 becomes 1.
      window.BackupDays = window.BackupDays % 30 + 1;
      product.tasks.SetProfileInfo("Product", window);
    }
  };
  for (const bool isRemoved : {false, true}) {
    auto handler = product.GetService<IPasswordHandler>();
    handler->EnablePasswordProtection();
    std::atomic<bool> isOver{false};
    std::thread one(saveAllTheTime, std::ref(isOver)), other(saveAllTheTime, std::ref(isOver));
    // Until the threads are joined the checks must not leave the function, hence EXPECT and not
    // ASSERT: destroying a running std::thread ends the process.
    for (const char16_t* password : {u"1", u"2", u"3", u"4", u"5", u"6", u"7", u"8", u"last"}) {
      EXPECT_EQ(handler->UpdatePassword(password), qon::sOk);
    }
    if (isRemoved) {
      EXPECT_EQ(handler->DisablePasswordProtection(), qon::sOk);
    }
    isOver = true;
    one.join();
    other.join();
    // Tasks may still store settings after the last save, so the result is looked at only when
    // they are done.
    product.WaitForTasks();
    const result_t expected = isRemoved ? IPasswordHandler::kProtectionOff : qon::sOk;
    EXPECT_EQ(handler->CheckPassword(u"last"), expected);
    handler = nullptr;
    Restart();
    // The same answer after a restart shows that the stored settings are right too, and not just
    // what the service had in memory.
    EXPECT_EQ(product.GetService<IPasswordHandler>()->CheckPassword(u"last"), expected);
  }
}

}  // namespace
}  // namespace bl
