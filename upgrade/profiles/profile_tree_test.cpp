#include "profile_tree.h"

#include <gmock/gmock.h>

#include "platform/tessel/records/parental_control.h"
#include "platform/testing/settings.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl::upgrade {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::Not;

tessel::cProfileTree Profile(std::u16string name, std::vector<tessel::cProfileTree> children = {}) {
  tessel::cProfileTree profile;
  profile.name = std::move(name);
  profile.children = std::move(children);
  return profile;
}

struct ProfileTreeTest : testing::Test {
  TestCore core;
};

TEST_F(ProfileTreeTest, ChildrenAreFoundBeforeThoseBelowThemAndBranchesInTheirOrder) {
  tessel::cProfileTree root =
      Profile(u"Product", {Profile(u"first", {Profile(u"x", {Profile(u"deep")})}),
                           Profile(u"second", {Profile(u"deep"), Profile(u"x")}), Profile(u"X")});
  EXPECT_EQ(FindProfile(root, u"x"), &root.children[2]);
  EXPECT_EQ(FindProfile(root, u"DEEP"), &root.children[0].children[0].children[0]);
  EXPECT_EQ(FindProfile(root, u""), &root);
  EXPECT_EQ(FindProfile(root, u"none"), nullptr);

  EXPECT_FALSE(FindProfileSettings(root, u"none"));
  EXPECT_FALSE(FindProfileSettings(root, u"deep"));
  EXPECT_THAT(core.tracer->Text(), HasSubstr("Failed to find \"none\" profile"));
  EXPECT_THAT(core.tracer->Text(), HasSubstr("Failed to retrieve \"deep\" profile settings"));
  root.m_cfg.m_settings = qon::anyptr_t(tessel::cParCtlSettings());
  EXPECT_TRUE(FindProfileSettings(root, u"").As<tessel::cParCtlSettings>());
}

TEST_F(ProfileTreeTest, TheTaskManagerGetsWhatTheOldSettingsKnew) {
  tessel::cProfileTree product;
  core.tasks.GetProfileInfo("Product", product);
  core.calls->Take();
  core.tasks.SetResult("SetProfileInfo Updater", qon::eAccessDenied);
  EXPECT_EQ(
      SetProfileConfigs(core.tasks, product, {u"Protection", u"Hips", u"Updater", u"Firewall"}),
      qon::eAccessDenied);
  EXPECT_THAT(core.calls->Take(), ElementsAre("SetProfileInfo Product", "SetProfileInfo Protection",
                                              "SetProfileInfo Hips", "SetProfileInfo Updater"))
      << "Firewall is below a profile that is left out";
  EXPECT_THAT(core.tracer->Text(), HasSubstr("Failed to set profile cfg for 'Updater', err = 0x"));
  EXPECT_THAT(core.tracer->Text(), HasSubstr("Ignoring tessel config for profile FirewallGroup"));

  EXPECT_EQ(SetProfileSchedules(core.tasks, product), qon::eAccessDenied);
  EXPECT_THAT(core.calls->Take(), ::testing::Contains("SetProfileInfo Firewall"));
  EXPECT_EQ(SetProfileConfigs(core.tasks, Profile(u"of another edition"), {}), qon::sOk);
}

TEST_F(ProfileTreeTest, ServicesAreSetButForThoseLeftOut) {
  const auto settings = [](const char* text) {
    return qon::anyptr_t(tessel::cMask{1, qon::FromUtf8(text)});
  };
  auto& manager = core.Get<fake::Settings>();
  manager.Refuse(u"broken", qon::eAccessDenied);
  SetQonServicesSettings(
      {{u"broken", settings("a")}, {u"left out", settings("b")}, {u"last", settings("c")}},
      {u"left out"});
  EXPECT_TRUE(manager.Get(u"last"));
  EXPECT_FALSE(manager.Get(u"left out"));
  EXPECT_THAT(core.tracer->Text(), HasSubstr("Failed to set settings for broken, 0x"));
  EXPECT_THAT(core.tracer->Text(), Not(HasSubstr("left out")));

  core.Remove<qon::ISettingsManager>();
  SetQonServicesSettings({{u"last", {}}}, {});
  EXPECT_THAT(core.tracer->Text(), HasSubstr("Failed to get service manager 0x"));
}

struct BusySettings final : qon::Object<qon::ISettingsManager> {
  qon::result_t SetServiceSettings(const std::u16string&, const qon::anyptr_t&) override {
    return ++calls % 3 == 0 ? qon::sOk : qon::eLocked;
  }
  int calls = 0;
};

TEST_F(ProfileTreeTest, AServiceThatIsBusyForAMomentGetsItsSettings) {
  core.Register<qon::ISettingsManager>(qon::MakeObject<BusySettings>());
  ServiceNames stored;
  SetQonServicesSettings({{u"first", {}}, {u"second", {}}}, {}, &stored);
  EXPECT_THAT(stored, ElementsAre(u"first", u"second"));
}

}  // namespace
}  // namespace bl::upgrade
