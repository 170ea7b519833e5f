/*
 * Checks the copy rules from three sides: what a RuleMap says of a key, what ApplyRules deletes
 * from loaded settings, and how many rules GetCopyRules gives for a version. ApplyRules works on
 * the selected key, so those tests select Product first and then look by path at what is left.
 */
#include "upgrade/copy_rules.h"

#include "upgrade/testing/upgrade_test.h"
#include "upgrade/upgrade_exception.h"
#include "upgrade/version_chain.h"

namespace bl::upgrade {
namespace {

constexpr auto kCopy = CopyRule::kCopy;
constexpr auto kSkip = CopyRule::kSkip;

struct CopyRulesTest : UpgradeTest {};

TEST_F(CopyRulesTest, TellWhetherAllOfAKeyIsGovernedAlike) {
  // The rule for "Product\\profiles/" shows that either slash separates names and that one at the
  // end counts for nothing. The rule for Product/same/below repeats the action that governs it
  // anyway, so Product/same answers 1 and not 2.
  const RuleMap rules({{u"Product", u"", kCopy},
                       {u"Product\\profiles/", u"", kSkip},
                       {u"Product/profiles/Updater", u"", kCopy},
                       {u"Product/profiles/Scan", u"level", kCopy},
                       {u"Product/same/below", u"", kCopy}});
  // Updater2 merely begins like Updater, so the rule for profiles governs it. Scan is skipped as a
  // key, yet answers 2 because its value level is copied.
  const struct {
    const char16_t* path;
    int answer;
    std::uint32_t action;
  } kCases[] = {
      {u"Product", 2, kCopy},
      {u"product/PROFILES", 2, kSkip},
      {u"Product/profiles/Updater", 1, kCopy},
      {u"Product/profiles/Updater/settings", 1, kCopy},
      {u"Product/profiles/Updater2", 1, kSkip},
      {u"Product/profiles/Scan", 2, kSkip},
      {u"Product/same", 1, kCopy},
      {u"Product/settings", 1, kCopy},
      {u"Protection", 0, 9},
  };
  for (const auto& [path, answer, expected] : kCases) {
    // Protection has no rule, and the 9 must still be there afterwards.
    std::uint32_t action = 9;
    EXPECT_EQ(rules.LookupRule(path, action), answer) << qon::ToUtf8(path);
    EXPECT_EQ(action, expected) << qon::ToUtf8(path);
  }
}

TEST_F(CopyRulesTest, DeleteWhatTheySkip) {
  tessel::RegistryKey top = MakeOldSettings(16);
  top.Create(u"Product\\profiles\\Scan\\settings").SetValue(u"a", Number(1));
  top.Create(u"Product\\profiles\\Scan").SetValue(u"Level", Number(2));
  top.Create(u"Product\\profiles\\Scan").SetValue(u"enabled", Number(3));
  const auto settings = Load(top);
  settings->SelectPath(u"Product");
  // Scan itself has to stay although profiles are skipped, because the rule for its value keeps
  // something in it. That rule says level and must match the value named Level.
  EXPECT_EQ(settings->ApplyRules({{u"Product", u"", kCopy},
                                  {u"Product/profiles", u"", kSkip},
                                  {u"Product/profiles/Updater", u"", kCopy},
                                  {u"Product/profiles/Scan", u"level", kCopy}}),
            qon::sOk);
  EXPECT_EQ(settings->CurrentPath(), u"Product");
  EXPECT_TRUE(Has(*settings, u"Product\\settings\\ProxySettings"));
  EXPECT_EQ(GetText(*settings, u"Updater\\settings", u"UseRetr2"), u"1");
  EXPECT_FALSE(Has(*settings, u"Product\\profiles\\Protection"));
  EXPECT_FALSE(Has(*settings, u"Product\\profiles\\Scan\\settings"));
  EXPECT_EQ(GetText(*settings, u"Scan", u"Level"), u"2");
  EXPECT_EQ(GetText(*settings, u"Scan", u"enabled"), u"no value");
  EXPECT_THAT(
      host.tracer->Text(),
      testing::HasSubstr("500 UPGR\tDeleting whole branch Product\\profiles\\Protection\n"));
}

// Versions have moved profiles into others and out of them.
TEST_F(CopyRulesTest, HoldForNestedProfilesInBothPlaces) {
  const auto settings =
      Load({u"Product\\profiles\\HipsTask\\settings\\a", u"Product\\profiles\\HipsTask\\other",
            u"Product\\profiles\\Protection\\profiles\\HipsTask\\settings",
            u"Product\\profiles\\Protection\\profiles\\HipsTask\\other"});
  settings->SelectPath(u"Product");
  // The last rule names just the place inside Protection. It has to keep
  // Product\profiles\HipsTask\settings as well, while the rule for profiles deletes other in both
  // places.
  EXPECT_EQ(settings->ApplyRules(
                {{u"Product", u"", kCopy},
                 {u"Product/profiles", u"", kSkip},
                 {u"Product/profiles/Protection/profiles/HipsTask/settings", u"", kCopy}}),
            qon::sOk);
  for (const char16_t* place :
       {u"Product\\profiles\\HipsTask\\", u"Product\\profiles\\Protection\\profiles\\HipsTask\\"}) {
    EXPECT_TRUE(Has(*settings, place + std::u16string(u"settings")));
    EXPECT_FALSE(Has(*settings, place + std::u16string(u"other")));
  }
}

TEST_F(CopyRulesTest, MustBeginWithTheKeyThatTheyAreFor) {
  const auto settings = Load({u"Product\\profiles"});
  EXPECT_EQ(settings->ApplyRules({{u"Product", u"", kSkip}}), qon::eNotFound);
  settings->SelectPath(u"Product");
  EXPECT_EQ(settings->ApplyRules({}), qon::eInvalidArgument);
  // The first path is compared with case, unlike the lookups in a RuleMap, so product does not
  // stand for Product.
  EXPECT_EQ(settings->ApplyRules({{u"product", u"", kSkip}}), qon::eInvalidArgument);
  EXPECT_EQ(settings->ApplyRules({{u"Product", u"a", kSkip}}), qon::eInvalidArgument);
  // The second rule has no path. The throw has to come before anything is deleted, which the last
  // check shows.
  EXPECT_THROW(settings->ApplyRules({{u"Product", u"", kSkip}, {}}), std::logic_error);
  EXPECT_TRUE(Has(*settings, u"Product\\profiles"));
}

TEST_F(CopyRulesTest, ExistForFourVersions) {
  std::vector<CopyRule> rules;
  // The vector is used again for each version, so GetCopyRules has to replace what it holds: after
  // 13 and 14 there are 15 rules, not 34.
  for (const auto& [version, count] : {std::pair(13, 19), {14, 15}, {15, 15}, {16, 15}}) {
    GetCopyRules(rules, version);
    EXPECT_EQ(rules.size(), count) << version;
  }
  for (const int version : {12, 17}) {
    EXPECT_THROW(GetCopyRules(rules, version), UpgradeException);
    EXPECT_TRUE(rules.empty());
  }
}

}  // namespace
}  // namespace bl::upgrade
