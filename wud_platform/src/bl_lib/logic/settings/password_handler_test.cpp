#include "password_handler.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <future>

#include "flush_msi_critical_settings.h"
#include "password_hash.h"
#include "persistent_storage.h"
#include "platform/tessel/legacy_bl_service.h"
#include "platform/testing/clock.h"
#include "platform/testing/drive_root.h"
#include "platform/testing/machine.h"
#include "platform/windows/clock.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl {
namespace {

using ::testing::HasSubstr;
using ::testing::Not;

constexpr result_t kOff = IPasswordHandler::kProtectionOff;

struct Listener final : qon::Object<IPasswordSettingsEvents> {
  result_t OnPasswordSettingsChanged(const PasswordSettings& settings) override {
    received.push_back(settings);
    return qon::sOk;
  }
  std::vector<PasswordSettings> received;
};

struct PasswordHandlerTest : testing::Test {
  PasswordHandlerTest() { MakeHandlerAnew(); }
  void MakeHandlerAnew() {
    handler = MakeLogic<PasswordHandler>(core.Environment());
    handler->RegisterArea("Exit", "AskWhenExitApp");
    handler->RegisterArea("Settings", "AskWhenSaveSetting");
    handler->RegisterArea("Uninstall", "AskOnUninstall");
    handler->RegisterArea("Wrong", "NoSuchSetting");
    handler->RegisterArea("Wrong", "AskOnUninstall");
    handler->Subscribe(listener.Get());
  }
  tessel::cProductSettings Stored() {
    tessel::cProductSettings settings;
    core.tasks.GetProfileInfo("Product", settings);
    return settings;
  }
  // The product starts with settings as somebody else, or a broken file, has made them.
  void StartWith(const tessel::cProductSettings& settings) {
    core.tasks.SetProfileInfo("Product", settings);
    MakeHandlerAnew();
  }
  void StartWith(std::u16string password, std::uint32_t isProtected = 1) {
    tessel::cProductSettings settings;
    settings.m_PrtctPassword = std::move(password);
    settings.EnablePswrdProtect = isProtected;
    StartWith(settings);
  }

  fake::Machine machine;
  fake::DriveRoot drives;
  TestCore core;
  const qon::objptr_t<Listener> listener = qon::MakeObject<Listener>();
  qon::objptr_t<PasswordHandler> handler;
};

TEST_F(PasswordHandlerTest, WhatIsStoredDecidesWhoGetsIn) {
  const std::u16string right = HashPassword(u"secret");
  std::u16string lowerCase = right;
  for (std::size_t i = 0; i < 64; ++i) lowerCase[i] = windows::ToLower(lowerCase[i]);
  std::u16string otherSalt = right;
  otherSalt.back() = otherSalt.back() == u'0' ? u'1' : u'0';
  const struct {
    const char* attempt;
    std::u16string stored;
    std::u16string password;
    result_t result;
  } cases[] = {
      {"another password", right, u"Secret", qon::sFalse},
      {"no password", right, u"", qon::sFalse},
      {"the right password", right, u"secret", qon::sOk},
      {"the hash in lower case", lowerCase, u"secret", qon::sOk},
      {"the stored text itself", right, right, qon::sFalse},
      {"another salt", otherSalt, u"secret", qon::sFalse},
      {"a hash that lost its start", right.substr(1), u"secret", qon::sFalse},
      {"a hash that lost its end", right.substr(0, 79), u"secret", qon::sFalse},
      {"nothing but a salt", right.substr(64), u"secret", qon::sFalse},
      {"nothing but a salt, no password", right.substr(64), u"", qon::sFalse},
      {"one character", u"A", u"A", qon::sFalse},
      {"17 characters", right.substr(63), u"", qon::sFalse},
      {"opened on purpose: nothing stored", u"", u"anything", kOff},
  };
  for (const auto& [attempt, stored, password, result] : cases) {
    StartWith(stored);
    EXPECT_EQ(handler->CheckPassword(password), result) << attempt;
    EXPECT_EQ(handler->CheckPasswordForArea(password, "Settings"), result) << attempt;
  }
  StartWith(right, 0);
  EXPECT_EQ(handler->CheckPassword(u"wrong"), kOff) << "opened on purpose: the guard is off";
  EXPECT_EQ(handler->CheckPasswordForArea(u"secret", "settings"), qon::eNotFound);
}

TEST_F(PasswordHandlerTest, ARefusedStoreLeavesTheOldPasswordInForce) {
  ASSERT_EQ(handler->UpdatePassword(u"old"), qon::sOk);
  ASSERT_EQ(handler->EnablePasswordProtection(), qon::sOk);
  const PasswordSettings opened{{{false, "Settings"}}, false, u""};
  const PasswordSettings replaced{{}, true, u"new"};
  const PasswordSettings unknownArea{{{false, "Nowhere"}}, false, u""};
  const struct {
    const char* attempt;
    std::function<result_t()> run;
  } attempts[] = {
      {"a new password", [&] { return handler->UpdatePassword(u"new"); }},
      {"guard off", [&] { return handler->DisablePasswordProtection(); }},
      {"settings without a guard", [&] { return handler->UpdatePasswordSettings(opened); }},
      {"settings with a new password", [&] { return handler->UpdatePasswordSettings(replaced); }},
      {"an area opened", [&] { return handler->UpdatePasswordArea("Settings", false); }},
  };
  const auto expectGuarded = [&](const char* attempt) {
    EXPECT_EQ(handler->CheckPasswordForArea(u"old", "Settings"), qon::sOk) << attempt;
    for (const char16_t* wrong : {u"new", u""}) {
      EXPECT_EQ(handler->CheckPasswordForArea(wrong, "Settings"), qon::sFalse) << attempt;
    }
  };
  for (const char* refused : {"SetProfileInfo Product", "GetProfileInfo Product"}) {
    core.tasks.SetResult(refused, qon::eAccessDenied);
    for (const auto& [attempt, run] : attempts) {
      EXPECT_LT(run(), 0) << attempt;
      expectGuarded(attempt);
    }
    core.tasks.SetResult(refused, 0);
  }
  EXPECT_LT(handler->UpdatePasswordSettings(unknownArea), 0);
  expectGuarded("settings of an unknown area");
  EXPECT_EQ(Stored().EnablePswrdProtect, 1u);
}

TEST_F(PasswordHandlerTest, ANewerPasswordIsNotForgottenForOneThatIsBeingStored) {
  bool isNewerDue = false;
  const auto connection = core.Signals().OnTaskChanged.Connect([&](auto&) {
    if (std::exchange(isNewerDue, false)) {
      EXPECT_EQ(handler->UpdatePasswordSettings({{}, true, u"newer"}), qon::sOk);
    }
  });
  const std::function<result_t()> changes[] = {
      [&] { return handler->UpdatePassword(u"older"); },
      [&] {
        return handler->UpdatePasswordSettings({{}, true, u"older"});
      },
      [&] { return handler->DisablePasswordProtection(); },
  };
  for (const auto& change : changes) {
    StartWith(HashPassword(u"first"));
    isNewerDue = true;
    EXPECT_EQ(change(), qon::sOk);
    EXPECT_FALSE(isNewerDue);
    EXPECT_EQ(handler->CheckPassword(u"newer"), qon::sOk);
  }
}

TEST_F(PasswordHandlerTest, WhatOthersStoreNeverWeakensTheGuard) {
  const std::u16string old = HashPassword(u"old"), present = HashPassword(u"present");
  const auto make = [](std::u16string password, std::uint32_t isOn, std::uint32_t asksOnExit) {
    tessel::cProductSettings settings;
    settings.m_PrtctPassword = std::move(password);
    settings.EnablePswrdProtect = isOn;
    settings.AskWhenExitApp = asksOnExit;
    return settings;
  };
  const struct {
    const char* what;
    tessel::cProductSettings present, stored, result;
  } cases[] = {
      {"a window from before the first password", make(present, 1, 1), make(u"", 0, 0),
       make(present, 1, 1)},
      {"one from before the present password", make(present, 1, 0), make(old, 1, 1),
       make(present, 1, 1)},
      {"a password that is not in force yet", make(present, 0, 1), make(u"", 0, 0),
       make(present, 0, 0)},
      {"a first password", make(u"", 0, 0), make(old, 1, 1), make(old, 1, 1)},
      {"the guard on", make(present, 0, 0), make(present, 1, 1), make(present, 1, 1)},
  };
  for (const auto& [what, present, stored, result] : cases) {
    StartWith(present);
    tessel::cProductSettings settings = stored;
    core.Signals().OnCustomizeSettings("Product", settings, 0, tessel::kSettingsStored, nullptr);
    EXPECT_EQ(settings.m_PrtctPassword, result.m_PrtctPassword) << what;
    EXPECT_EQ(settings.EnablePswrdProtect, result.EnablePswrdProtect) << what;
    EXPECT_EQ(settings.AskWhenExitApp, result.AskWhenExitApp) << what;
  }
}

// While somebody else is being told of his, the product hears of changes later.
TEST_F(PasswordHandlerTest, AnAreaThatIsOpenedStaysSoWhateverTheProductHearsOfLate) {
  handler->UpdatePasswordSettings({{{false, "Exit"}}, true, u"secret"});
  const tessel::cProductSettings first = Stored();
  handler->UpdatePasswordArea("Exit", true);
  const tessel::cProductSettings second = Stored();
  handler->UpdatePasswordArea("Exit", false);
  core.Signals().OnSettingsChanged(first, second);
  core.Signals().OnSettingsChanged(second, Stored());
  bool enabled = true;
  EXPECT_EQ(handler->IsPasswordAreaEnabled("Exit", enabled), qon::sOk);
  EXPECT_FALSE(enabled);
}

TEST_F(PasswordHandlerTest, GuardsFromTheBeginning) {
  ASSERT_EQ(handler->UpdatePassword(u"secret"), qon::sOk);
  ASSERT_EQ(handler->EnablePasswordProtection(), qon::sOk);
  const auto restarted = MakeLogic<PasswordHandler>(core.Environment());
  bool enabled = false;
  EXPECT_EQ(restarted->IsPasswordProtectionEnabled(enabled), qon::sOk);
  EXPECT_TRUE(enabled);
  EXPECT_EQ(restarted->CheckPassword(u"wrong"), qon::sFalse);
  EXPECT_EQ(restarted->CheckPassword(u"secret"), qon::sOk);
  tessel::cProductSettings stored = Stored();
  core.tasks.SetResult("GetProfileInfo Product", qon::eAccessDenied);
  const auto unable = MakeLogic<PasswordHandler>(core.Environment());
  EXPECT_LT(unable->CheckPassword(u"wrong"), 0) << "nobody knows whether it is needed";
  core.Signals().OnSettingsApplied(stored);
  EXPECT_EQ(unable->CheckPassword(u"wrong"), qon::sFalse);
}

TEST_F(PasswordHandlerTest, IsNotFoundOutByTryingThemAll) {
  fake::StoppedClock clock;
  StartWith(HashPassword(u"1234"));
  const auto guessWrongFiveTimes = [&] {
    for (int i = 0; i < 5; ++i) EXPECT_EQ(handler->CheckPassword(u"0000"), qon::sFalse);
  };
  for (int i = 0; i < 2; ++i) {
    for (int n = 0; n < 4; ++n) EXPECT_EQ(handler->CheckPassword(u"0000"), qon::sFalse);
    EXPECT_EQ(handler->CheckPassword(u"1234"), qon::sOk);
  }
  guessWrongFiveTimes();
  std::atomic<bool> isOver{false};
  std::thread time([&] {
    while (!isOver) clock.Advance(1);
  });
  const auto expectPause = [&](const char16_t* password, result_t result) {
    const std::uint64_t begin = windows::GetTickCount64();
    EXPECT_EQ(handler->CheckPassword(password), result);
    EXPECT_GE(windows::GetTickCount64() - begin, 1000u);
  };
  expectPause(u"0000", qon::sFalse);
  expectPause(u"1234", qon::sOk);  // its speed would tell a right one
  isOver = true;
  time.join();
  guessWrongFiveTimes();

  // The clock stands still: only the stop ends the pause.
  auto answer = std::async(std::launch::async, [&] { return handler->CheckPassword(u"0000"); });
  bool enabled = false;
  EXPECT_EQ(handler->IsPasswordProtectionEnabled(enabled), qon::sOk) << "nobody else waits";
  core.Signals().OnStop();
  EXPECT_NE(answer.get(), qon::sOk);
  EXPECT_EQ(handler->CheckPassword(u"1234"), qon::eCancelled);
}

TEST_F(PasswordHandlerTest, EachPasswordGetsASaltOfItsOwn) {
  handler->UpdatePassword(u"secret");
  const std::u16string first = Stored().m_PrtctPassword;
  handler->UpdatePassword(u"secret");
  EXPECT_NE(Stored().m_PrtctPassword, first);
  EXPECT_EQ(first.size(), 80u);
  EXPECT_EQ(first.find_first_not_of(u"0123456789ABCDEF"), first.npos);
}

TEST_F(PasswordHandlerTest, SettingsMayChangeWithoutANewPassword) {
  handler->UpdatePassword(u"secret");
  const std::u16string stored = Stored().m_PrtctPassword;
  EXPECT_EQ(handler->UpdatePasswordSettings({{{false, "Exit"}}, true, u""}), qon::sOk);
  EXPECT_EQ(Stored().m_PrtctPassword, stored);
  EXPECT_EQ(Stored().AskWhenExitApp, 0u);
  EXPECT_EQ(Stored().EnablePswrdProtect, 1u);
  EXPECT_EQ(handler->UpdatePasswordSettings({{}, false, u"ignored"}), qon::sOk);
  EXPECT_EQ(Stored().m_PrtctPassword, u"");
}

TEST_F(PasswordHandlerTest, AreasAreReadOnce) {
  bool enabled = false;
  EXPECT_EQ(handler->IsPasswordAreaEnabled("Settings", enabled), qon::sOk);
  EXPECT_TRUE(enabled);
  core.tasks.SetResult("GetProfileInfo Product", qon::eAccessDenied);
  EXPECT_EQ(handler->IsPasswordAreaEnabled("Settings", enabled), qon::sOk);
  EXPECT_EQ(handler->IsPasswordAreaEnabled("Nowhere", enabled), qon::eNotFound);
  core.tasks.SetResult("GetProfileInfo Product", 0);
  EXPECT_EQ(handler->UpdatePasswordArea("Exit", false), qon::sOk);
  EXPECT_EQ(handler->CheckPasswordForArea(u"", "Exit"), IPasswordHandler::kAreaNotProtected);
}

TEST_F(PasswordHandlerTest, ThePasswordIsInNoTraceNoEventAndNoFile) {
  const auto storage = MakeLogic<PersistentStorage>(core.Environment());
  const auto flush = MakeLogic<FlushMsiCriticalSettings>(core.Environment(), storage);
  tessel::cProductSettings before;
  handler->UpdatePassword(u"topsecret");
  handler->UpdatePasswordSettings({{}, true, u"topsecret"});
  tessel::cProductSettings after = Stored();
  core.Signals().OnSettingsChanged(before, after);
  core.Signals().OnSettingsChanged(after, after);
  core.WaitForTasks();
  ASSERT_EQ(listener->received.size(), 1u);
  EXPECT_TRUE(listener->received[0].enabled);
  EXPECT_EQ(listener->received[0].password, u"");
  EXPECT_EQ(handler->CheckPassword(u"topsecret"), qon::sOk);

  EXPECT_THAT(core.tracer->Text(), Not(HasSubstr("topsecret")));
  EXPECT_THAT(core.tracer->Text(), Not(HasSubstr(qon::ToUtf8(after.m_PrtctPassword))));
  const auto flushed =
      OpenPersistentValue<std::u16string>(MakeLogic<PersistentStorage>(core.Environment()),
                                          "FlushedMsiCriticalSettings", "OPEP", u"", kSecret);
  EXPECT_EQ(GetPersistentValue<std::u16string>(flushed), after.m_PrtctPassword);
}

}  // namespace
}  // namespace bl
