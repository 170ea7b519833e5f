#include "product_finishing.h"

#include <gmock/gmock.h>

#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl::upgrade {
namespace {

using tessel::cNotificationSettings;
using tessel::cProductSettings;
using tessel::cProfileTree;
using ::testing::ElementsAre;

struct Kind {
  bool isGuard = true;
  bool isOn = true;
};
cProfileTree Profile(std::u16string name, Kind kind, std::vector<cProfileTree> children = {}) {
  cProfileTree profile;
  profile.name = std::move(name);
  profile.isMonitoring = kind.isGuard;
  profile.m_cfg.enabled = kind.isOn;
  profile.children = std::move(children);
  return profile;
}

TEST(ProductFinishing, GroupsAreOnlySwitchedByWhatIsInThem) {
  const Kind kGuardOff{.isOn = false}, kTask{.isGuard = false};
  const struct {
    const char* what;
    cProfileTree profile;
    bool isOn;
  } cases[] = {
      {"no children", Profile(u"Group", {}), true},
      {"children that are off", Profile(u"Group", {}, {Profile(u"a", kGuardOff)}), false},
      {"children that are no guards", Profile(u"Group", {}, {Profile(u"a", kTask)}), false},
      {"a guard that is on", Profile(u"Group", {}, {Profile(u"a", {})}), true},
      {"protection without guards", Profile(u"Protection", {}, {Profile(u"a", kTask)}), true},
      {"protection", Profile(u"Protection", {}, {Profile(u"a", kGuardOff)}), false},
  };
  for (auto [what, profile, isOn] : cases) {
    EXPECT_EQ(ClearGroupProfileStates(profile), !isOn) << what;
    EXPECT_EQ(profile.m_cfg.enabled, isOn) << what;
  }

  const auto group = [&](const char16_t* name) {
    return Profile(name, {}, {Profile(u"x", kGuardOff)});
  };
  cProfileTree tree = Profile(u"Top", {}, {group(u"a"), Profile(u"b", {}), group(u"c")});
  EXPECT_TRUE(ClearGroupProfileStates(tree));
  EXPECT_FALSE(tree.children[0].m_cfg.enabled);
  EXPECT_TRUE(tree.children[2].m_cfg.enabled) << "the guard before it ends the walk";
  EXPECT_TRUE(tree.m_cfg.enabled);
}

struct ProductFinishingTest : testing::Test {
  TestCore core;
};

TEST_F(ProductFinishingTest, OnlySettingsOfTheUsersOwnAreNotHandedOver) {
  cProfileTree product;
  core.tasks.GetProfileInfo("Product", product);
  auto& protection = product.children[0];
  protection.m_cfg.level = tessel::kSettingsCustom;
  protection.children.resize(2);
  product.children.resize(1);
  core.calls->Take();
  HandOverProfiles(product, core.tasks);
  EXPECT_THAT(core.calls->Take(), ElementsAre("SetSettingsByLevel File_Monitoring",
                                              "SetSettingsByLevel Web_Monitoring"));
}

TEST_F(ProductFinishingTest, SettingsCountAsWrittenByThisVersion) {
  cProfileTree profile = Profile(u"a", {}, {Profile(u"b", {})});
  profile.children[0].m_cfg.m_settings = qon::anyptr_t(tessel::cScanSettings());
  EXPECT_FALSE(RefreshTaskSettingsVersions(profile));
  auto& version = profile.children[0].m_cfg.m_settings.As<tessel::cTaskSettings>()->version;
  version = 7;
  EXPECT_TRUE(RefreshTaskSettingsVersions(profile));
  EXPECT_EQ(version, 1u);
}

TEST_F(ProductFinishingTest, TheRunningProductKeepsItsPasswordAndWhatItKnowsBetter) {
  cProductSettings running;
  running.m_PrtctPassword = u"hash";
  running.EnablePswrdProtect = 0;
  running.EnableSelfProtection = 0;
  running.value692 = 692;
  running.InitMode = tessel::BL_INITMODE_INIT;
  core.tasks.SetProfileInfo("Product", running);
  const auto finish = [&](CopyMode mode) {
    cProductSettings old;
    old.m_PrtctPassword = u"old hash";
    old.EnablePswrdProtect = 1;
    old.EnableSelfProtection = 1;
    cProfileTree product = Profile(u"Product", {});
    product.m_cfg.m_settings = qon::anyptr_t(old);
    EXPECT_EQ(FinishProductProfileSettings(product, core.tasks, mode), 0);
    return *product.m_cfg.m_settings.As<cProductSettings>();
  };
  const cProductSettings upgraded = finish(CopyMode::kUpgrade);
  EXPECT_EQ(upgraded.m_PrtctPassword, u"hash");
  EXPECT_EQ(upgraded.value692, 692u);
  EXPECT_EQ(upgraded.InitMode, tessel::BL_INITMODE_INIT);
  EXPECT_TRUE(upgraded.EnablePswrdProtect);
  EXPECT_FALSE(finish(CopyMode::kAll).EnablePswrdProtect);

  for (const auto& [controller, isKept] : std::map<std::u16string, bool>{
           {u"16", true}, {u"48", true}, {u"8", false}, {u"yes", false}}) {
    core.environment->Set(u"GuiController", controller);
    EXPECT_EQ(finish(CopyMode::kUpgrade).EnableSelfProtection, !isKept) << qon::ToUtf8(controller);
  }

  cProfileTree other = Profile(u"Product", {});
  core.tasks.SetResult("GetProfileInfo Product", qon::eAccessDenied);
  EXPECT_EQ(FinishProductProfileSettings(other, core.tasks, CopyMode::kAll), 0) << "no settings";
  other.m_cfg.m_settings = qon::anyptr_t(cProductSettings());
  EXPECT_EQ(FinishProductProfileSettings(other, core.tasks, CopyMode::kAll), qon::eAccessDenied);
}

TEST(ProductFinishing, NotificationsAreThoseOfThisVersionWithTheUsersValues) {
  const auto entry = [](std::uint32_t id, std::uint32_t subId, std::uint32_t tray) {
    return cNotificationSettings{.eventId = id, .subId = subId, .m_bTray = tray};
  };
  cNotificationSettings old{.m_bTray = 5, .children = {entry(1, 2, 0), entry(1, 9, 0)}};
  cNotificationSettings group{.m_bTray = 8, .children = {entry(1, 2, 1), entry(3, 1, 7)}};
  MergeNumberedEntries(old, {.m_bTray = 6, .children = {group}});
  EXPECT_EQ(old.m_bTray, 5u) << "the root's";
  ASSERT_EQ(old.children.size(), 1u);
  EXPECT_EQ(old.children[0].m_bTray, 8u) << "a group has no key";
  ASSERT_EQ(old.children[0].children.size(), 2u);
  EXPECT_EQ(old.children[0].children[0].m_bTray, 0u);
  EXPECT_EQ(old.children[0].children[1].m_bTray, 7u);
}

}  // namespace
}  // namespace bl::upgrade
