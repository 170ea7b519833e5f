/*
 * Checks the accessories against a test core and a bare test environment. The first cases change
 * the life cycle or the variables and ask the same object again, which shows that nothing is
 * remembered between questions. The last ones check how the environment reaches the core's
 * services, and what is left without a core.
 */
#include "wud_platform/bl/logic_accessories.h"

#include "wud_platform/bl/interfaces/scheduler.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"
#include "wud_platform/src/bl_lib/testing/test_environment.h"

namespace bl {
namespace {

TEST(LogicAccessories, AskTheLifeCycle) {
  TestCore core;
  const LogicAccessories logic(core.Environment());
  core.lifeCycle->isSelfDefenceAvailable = false;
  EXPECT_FALSE(logic.IsStopping());
  EXPECT_FALSE(logic.IsVarnAvailable());
  core.lifeCycle->isStopping = true;
  EXPECT_TRUE(logic.IsStopping());
  // Once the core is closed, asking for the provider gives null, but a yes-or-no question has no
  // value for "unknown" and throws.
  core.Core()->Close();
  EXPECT_FALSE(logic.GetStateProvider());
  EXPECT_THROW(logic.IsStopping(), qon::CheckFailedException);
}

TEST(LogicAccessories, ExpandVariables) {
  TestEnvironment host;
  host.environment->Set(u"DataFolder", u"C:\\Data");
  host.environment->Set(u"Delay", u"15 minutes");
  host.environment->Set(u"Empty", u"");
  const LogicAccessories logic(host.Environment());
  const struct {
    const char16_t* text;
    const char16_t* value;
  } cases[] = {
      {u"%DataFolder%\\x.db", u"C:\\Data\\x.db"},
      {u"%Unknown%\\x.db", u"default"},
      {u"a%Unknown%", u"a%Unknown%"},
      {u"%Empty%", u"default"},
  };
  for (const auto& [text, value] : cases) {
    EXPECT_EQ(logic.ExpandEnvironmentString(text, u"default"), value);
  }
  // Leading digits are enough, so "15 minutes" gives 15. An unknown variable gives the default 7,
  // but "C:\Data" is not empty and parses to 0.
  EXPECT_EQ(logic.GetEnvironmentNumber(u"Delay", 7), 15u);
  EXPECT_EQ(logic.GetEnvironmentNumber(u"Unknown", 7), 7u);
  EXPECT_EQ(logic.GetEnvironmentNumber(u"DataFolder", 7), 0u);

  // The service is looked up at each call, so its removal reaches the existing object.
  host.Remove<qon::IEnvironment>();
  EXPECT_THROW(logic.GetEnvironmentString(u"DataFolder"), qon::GetInterfaceException);
}

TEST(LogicEnvironment, LeadsToTheCoresServices) {
  TestCore core;
  const auto scheduler = core.Provide<IScheduler>(qon::MakeObject<qon::Object<IScheduler>>());
  EXPECT_EQ(core.Environment().GetTM().DeleteProfile(tessel::profile::kUpdater), qon::sOk);
  EXPECT_EQ(core.Environment().GetScheduler(), scheduler);
}

TEST(LogicEnvironment, LeadsNowhereWithoutACore) {
  TestEnvironment withoutCore;
  EXPECT_EQ(withoutCore.Environment().GetTM().DeleteProfile("any"), qon::eNotReady);
  EXPECT_THROW(withoutCore.Environment().GetScheduler(), qon::CheckFailedException);
}

}  // namespace
}  // namespace bl
