#include "reset_settings.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "persistent_storage.h"
#include "platform/product/keyboard_settings.h"
#include "platform/tessel/records/banking_settings.h"
#include "platform/tessel/records/product_settings.h"
#include "platform/testing/clock.h"
#include "platform/testing/drive_root.h"
#include "platform/testing/full_disk.h"
#include "platform/testing/machine.h"
#include "platform/testing/settings.h"
#include "platform/testing/task_services.h"
#include "virtual_and_secured_keyboard.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;

constexpr const char16_t* kKeyboards = u"plugins.virtual_keyboard_facade";

struct KeyboardTest : testing::Test {
  KeyboardTest() {
    core.Get<fake::Settings>().Set(
        kKeyboards,
        qon::anyptr_t(product::KeyboardFacadeSettings{{{false, true}, {false, false}}}));
  }
  qon::objptr_t<VirtualAndSecuredKeyboard> Restart() {
    return MakeLogic<VirtualAndSecuredKeyboard>(
        core.Environment(),
        qon::objptr_t<IPersistentStorage>(MakeLogic<PersistentStorage>(core.Environment())));
  }
  // "virtual, secured" of each record.
  std::string Keyboards() {
    const qon::anyptr_t settings = core.Get<fake::Settings>().Get(kKeyboards);
    std::string text;
    for (const auto& keyboard : settings.As<product::KeyboardFacadeSettings>()->keyboards) {
      text += keyboard.isVirtualKeyboardOn ? 'V' : '-';
      text += keyboard.isSecuredKeyboardOn ? 'S' : '-';
    }
    return text;
  }

  fake::StoppedClock clock;
  fake::Machine machine;
  fake::DriveRoot drives;
  TestCore core;
  qon::objptr_t<VirtualAndSecuredKeyboard> keyboard = Restart();
};

TEST_F(KeyboardTest, GetsItsFirstSettingsOnce) {
  core.Signals().OnStartup(true);
  EXPECT_EQ(Keyboards(), "VSVS");
  keyboard = Restart();
  keyboard->SetDefaults(false, true);
  core.Signals().OnStartup(true);
  EXPECT_EQ(Keyboards(), "VSVS");
  core.Signals().OnPostMigrate();
  EXPECT_EQ(Keyboards(), "-S-S");
  keyboard->SetDefaults(true, false);
  keyboard->ResetKeyboardSettings();
  EXPECT_EQ(Keyboards(), "V-V-");
}

TEST_F(KeyboardTest, TheUsersChoiceOutlivesFirstSettingsThatCameLate) {
  auto& manager = core.Get<fake::Settings>();
  const qon::anyptr_t settings = manager.Get(kKeyboards);
  using Step = std::function<void()>;
  const struct {
    const char* what;
    Step begin, end;
  } kCases[] = {
      {"the component comes late", [&] { manager.Set(kKeyboards, {}); },
       [&] { manager.Set(kKeyboards, settings); }},
      {"its keyboards come late",
       [&] { manager.Set(kKeyboards, qon::anyptr_t(product::KeyboardFacadeSettings())); },
       [&] { manager.Set(kKeyboards, settings); }},
      {"it refuses", [&] { manager.Refuse(kKeyboards, qon::eAccessDenied); },
       [&] { manager.Refuse(kKeyboards, 0); }},
  };
  for (const auto& [what, begin, end] : kCases) {
    begin();
    EXPECT_LT(keyboard->ResetKeyboardSettings(), 0) << what;
    end();
    clock.Advance(1000);
    EXPECT_EQ(Keyboards(), "VSVS") << what;
    manager.Set(kKeyboards, settings);
    keyboard = Restart();
    core.Signals().OnStartup(true);
    EXPECT_EQ(Keyboards(), "-S--") << what;
  }
}

TEST_F(KeyboardTest, TheUsersChoiceOutlivesAFullDisk) {
  const qon::anyptr_t settings = core.Get<fake::Settings>().Get(kKeyboards);
  {
    const fake::FullDisk disk;
    core.Signals().OnStartup(true);
  }
  EXPECT_EQ(Keyboards(), "VSVS");
  core.Get<fake::Settings>().Set(kKeyboards, settings);
  clock.Advance(1000);
  keyboard = Restart();
  core.Signals().OnStartup(true);
  EXPECT_EQ(Keyboards(), "-S--");
}

struct FakePreferences final
    : qon::Object<ipm::IIpmUserPreferencesStorage, ipm::IIpmUserPreferences> {
  result_t GetUserPreferences(const std::string& sid, ipm::IIpmUserPreferences** out) override {
    user = sid;
    AddRef();
    *out = this;
    return qon::sOk;
  }
  result_t ResetUserSettings() override { return ++resets, qon::sOk; }
  std::string user;
  int resets = 0;
};

struct ResetSettingsTest : KeyboardTest {
  ResetSettingsTest() { fake::ServeTasks(core, core.tasks); }

  const qon::objptr_t<FakePreferences> preferences = qon::MakeObject<FakePreferences>();
  const qon::objptr_t<ResetSettings> reset =
      MakeLogic<ResetSettings>(core.Environment(), keyboard, preferences);
};

TEST_F(ResetSettingsTest, ForgetsThePasswordButNotWhatOutlivesAReset) {
  tessel::cProductSettings settings;
  settings.m_PrtctPassword = u"hash";
  settings.EnablePswrdProtect = 1;
  settings.BackupDays = 5;
  settings.text748 = u"kept";
  settings.InitMode = tessel::BL_INITMODE_INIT;
  core.tasks.SetProfileInfo("Product", settings);
  EXPECT_EQ(reset->Reset(u"A"), qon::sOk);
  EXPECT_EQ(core.tasks.GetProfileInfo("Product", settings), 0);
  EXPECT_EQ(settings.m_PrtctPassword, u"");
  EXPECT_EQ(settings.EnablePswrdProtect, 0u);
  EXPECT_EQ(settings.BackupDays, 30u);
  EXPECT_EQ(settings.text748, u"kept");
  EXPECT_EQ(settings.InitMode, tessel::BL_INITMODE_INIT) << "first steps stay due";
  EXPECT_EQ(preferences->user, "A");
}

TEST_F(ResetSettingsTest, OtherUsersKeepTheirSecureBanking) {
  tessel::OrvikTaskSettings banking;
  banking.users = {{.userId = u".DEFAULT"}};
  tessel::cProfileTree task;
  task.name = u"Orvik";
  task.m_cfg.m_settings = qon::anyptr_t(banking);
  core.tasks.AddProfile("Protection", task);
  banking.users = {{.userId = u".DEFAULT"}, {.userId = u"A"}, {.value1 = 8, .userId = u"B"}};
  core.tasks.SetProfileInfo("Orvik", banking);
  reset->Reset(u"a");
  EXPECT_EQ(core.tasks.GetProfileInfo("Orvik", banking), 0);
  std::vector<std::u16string> users;
  for (const auto& user : banking.users) users.push_back(user.userId);
  EXPECT_THAT(users, ElementsAre(u".DEFAULT", u"B"));
  EXPECT_EQ(banking.users.back().value1, 8u);
}

TEST_F(ResetSettingsTest, OneFailureDoesNotKeepTheRestButIsTold) {
  core.tasks.SetResult("GetProfileInfo Product", qon::eAccessDenied);
  core.Remove<qon::ISettingsManager>();
  core.calls->Take();
  EXPECT_EQ(reset->Reset(u"A"), qon::eAccessDenied);
  EXPECT_THAT(core.tracer->Text(), HasSubstr("GetProfileInfo(\"Product\", &cfgOrig)"));
  EXPECT_THAT(::testing::PrintToString(core.calls->Take()), HasSubstr("PluginActivator"));
  EXPECT_EQ(preferences->resets, 1);
  core.tasks.SetResult("GetProfileInfo Product", 0);
  EXPECT_EQ(reset->Reset(u"A"), qon::eNoInterface) << "other settings could not be stored";
}

}  // namespace
}  // namespace bl
