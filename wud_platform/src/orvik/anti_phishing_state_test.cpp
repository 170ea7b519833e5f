#include "wud_platform/src/orvik/anti_phishing_state.h"

#include <gmock/gmock.h>

#include "platform/tessel/records/banking_settings.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl {
namespace {

using ::testing::ElementsAre;

struct Listener final : qon::Object<IAntiPhishingStateEvents> {
  result_t OnAntiPhishingStateChanged(bool isOn) override { return told.push_back(isOn), qon::sOk; }
  std::vector<bool> told;
};

class AntiPhishingStateTest : public ::testing::Test {
 protected:
  AntiPhishingStateTest() {
    for (const char16_t* name : {u"httpscan", u"Orvik"}) {
      tessel::cProfileTree profile;
      profile.name = name;
      core.tasks.AddProfile("Product", profile);
    }
    logic->Subscribe(listener.Get());
  }
  void Set(bool httpScan, bool orvik) {
    tessel::HttpScanTaskSettings http;
    http.antiPhishing.isAntiPhishingOn = httpScan;
    core.tasks.SetProfileInfo("httpscan", http);
    tessel::OrvikTaskSettings banking;
    banking.isAntiPhishingOn = orvik;
    core.tasks.SetProfileInfo("Orvik", banking);
  }
  void TellOf(const char16_t* name) {
    tessel::cProfileBase profile;
    profile.name = name;
    core.Signals().OnTaskChanged(profile);
  }

  TestCore core;
  const qon::objptr_t<Listener> listener = qon::MakeObject<Listener>();
  const qon::objptr_t<AntiPhishingStateLogic> logic =
      MakeLogic<AntiPhishingStateLogic>(core.Environment());
};

TEST_F(AntiPhishingStateTest, IsOnWhileOneTaskLooksForPhishing) {
  Set(true, true);
  core.Signals().OnStartup(false);
  listener->told.clear();
  const std::pair<bool, bool> changes[] = {
      {false, true}, {false, false}, {true, false}, {true, true}};
  for (const auto& [httpScan, orvik] : changes) {
    Set(httpScan, orvik);
    TellOf(u"Updater");
    TellOf(u"httpscan");
    TellOf(u"Orvik");
  }
  core.tasks.SetResult("GetProfileInfo httpscan", qon::eLocked, 1);
  core.tasks.SetResult("GetProfileInfo Orvik", qon::eLocked, 1);
  TellOf(u"Orvik");
  EXPECT_THAT(listener->told, ElementsAre(false, true)) << "the host was busy once";
  for (const char* call : {"GetProfileInfo httpscan", "GetProfileInfo Orvik"}) {
    core.tasks.SetResult(call, qon::eNotReady);
  }
  TellOf(u"Orvik");
  EXPECT_THAT(listener->told, ElementsAre(false, true, false));
}

TEST_F(AntiPhishingStateTest, IsThatOfTheLastOfTwoChangesAtOnce) {
  Set(false, false);
  std::function<void()> next;
  core.Register<qon::ITracer>(qon::MakeObject<fake::Interruption>([&](std::string_view record) {
    // The settings are read by then.
    if (next && record.find("HttpScan antiphishing state") != record.npos) {
      std::exchange(next, nullptr)();
    }
  }));
  const auto watched = MakeLogic<AntiPhishingStateLogic>(core.Environment());
  core.Signals().OnStartup(false);
  watched->Subscribe(listener.Get());
  listener->told.clear();
  next = [this] {
    Set(true, false);
    TellOf(u"httpscan");
  };
  TellOf(u"Orvik");
  EXPECT_EQ(listener->told.back(), true);
}

}  // namespace
}  // namespace bl
