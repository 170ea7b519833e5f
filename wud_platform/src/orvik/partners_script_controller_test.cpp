#include "wud_platform/src/orvik/partners_script_controller.h"

#include <gtest/gtest.h>

#include "platform/testing/clock.h"
#include "platform/testing/environment.h"
#include "platform/testing/secure_banking.h"
#include "wud_platform/src/bl_lib/testing/test_environment.h"

namespace bl {
namespace {

class PartnersScriptControllerTest : public ::testing::Test {
 protected:
  bool IsAllowed(const std::u16string& url) {
    bool allowed = true;
    EXPECT_EQ(controller->IsInjectionAllowed(url, allowed), qon::sOk);
    return allowed;
  }

  fake::StoppedClock clock;
  TestEnvironment host;
  const qon::objptr_t<OrvikPartnersScriptController> controller =
      MakeLogic<OrvikPartnersScriptController>(host.Environment());
};

TEST_F(PartnersScriptControllerTest, LetsTheScriptIntoThePagesOfBanksOnly) {
  EXPECT_FALSE(IsAllowed(u"https://bank.example/a"));
  host.Get<fake::BankConfigurations>().Set(
      {{.url = u"https://bank.example/*", .urls = {u"", u"https://pay.example/"}},
       {.url = u"", .urls = {u"https://other.example/*"}}});
  host.environment->Set(u"CustomPartnerMask", u"https://own.example/*");
  EXPECT_EQ(host.signals->OnObjectInitDone(), qon::sOk);
  for (const char16_t* url : {u"https://bank.example/a", u"https://pay.example/",
                              u"https://other.example/", u"https://own.example/x"}) {
    EXPECT_TRUE(IsAllowed(url));
  }
  EXPECT_FALSE(IsAllowed(u""));
  EXPECT_FALSE(IsAllowed(u"https://bank.example.evil/"));
}

TEST_F(PartnersScriptControllerTest, LetsItIntoNoPageBeforeTheBanksAreKnown) {
  const qon::objptr_t<product::IConfigurationInfoProvider> banks(
      &host.Get<fake::BankConfigurations>());
  host.Remove<product::IConfigurationInfoProvider>();
  host.environment->Set(u"CustomPartnerMask", u"*");
  EXPECT_EQ(host.signals->OnObjectInitDone(), qon::sOk);
  EXPECT_FALSE(IsAllowed(u"https://own.example/x"));
  host.Register(banks);
  clock.Advance(1'000);
  EXPECT_TRUE(IsAllowed(u"https://own.example/x"));
}

}  // namespace
}  // namespace bl
