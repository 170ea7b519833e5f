#include "upgrade/hips_repair.h"

#include <gmock/gmock.h>

#include "platform/tessel/records/parental_control.h"
#include "platform/testing/application_control.h"
#include "wud_platform/bl/interfaces/hips_settings_customizer.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl::upgrade {
namespace {

using tessel::CHipsSettings;
using tessel::HipsApplication;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::Not;

constexpr std::uint32_t kSet = 1u << 21;

// Keeps the ids that it has given when it forgets the rest.
struct ApplicationManager final : qon::Object<product::IApplicationManager> {
  qon::result_t GetApplicationId(const std::u16string& name, std::uint32_t& id) override {
    if (!ids.contains(name)) return qon::eNotFound;
    return id = ids[name], qon::sOk;
  }
  qon::result_t RemoveApplications() override { return ++removals, removeResult; }

  std::map<std::u16string, std::uint32_t> ids;
  int removals = 0;
  qon::result_t removeResult = qon::sOk;
};

struct HipsRepair : testing::Test {
  HipsRepair() {
    core.Register<product::IApplicationManager>(manager);
    const auto add = [this](std::uint32_t id, std::u16string name) -> HipsApplication& {
      HipsApplication application{.id = id, .parentId = HipsApplication::kRootId};
      application.name = std::move(name);
      return settings.applications.children.emplace_back(application);
    };
    add(1, u"one").children = {HipsApplication{.id = 5, .parentId = 1, .name = u"below"}};
    add(2, u"two");
    add(HipsApplication::kGroup | 7, u"trusted");
    auto& set = add(3, u"set");
    set.flags = kSet;
    set.memberIds = {1, 2, 9};
    for (const std::uint32_t id : {0, 1, 2, 9}) {
      settings.rules.push_back({.applicationId = id, .resourceId = 1});
    }
    for (const char16_t* sid : {u"S-1-5-21", u".DEFAULT", u""}) {
      tessel::cParCtlUserSettings user;
      for (const std::uint64_t id : {2, 1, 9}) user.applications.entries.push_back({.id = id});
      parentalControl.users.push_back({sid, qon::anyptr_t(user)});
    }
  }

  std::vector<std::uint32_t> Ids() const {
    std::vector<std::uint32_t> ids;
    for (const HipsApplication& application : settings.applications.children) {
      ids.push_back(application.id);
    }
    return ids;
  }
  std::vector<std::uint64_t> AllowedTo(std::size_t user) const {
    std::vector<std::uint64_t> ids;
    const auto* own = parentalControl.users[user].settings.As<tessel::cParCtlUserSettings>();
    for (const auto& application : own->applications.entries) ids.push_back(application.id);
    return ids;
  }

  TestCore core;
  const qon::objptr_t<ApplicationManager> manager = qon::MakeObject<ApplicationManager>();
  CHipsSettings settings;
  tessel::cParCtlSettings parentalControl;
};

TEST_F(HipsRepair, ProgramsThatSwapTheirIdsStayWhoTheyAre) {
  manager->ids = {{u"one", 2}, {u"two", 1}, {u"below", 6}};
  manager->removeResult = qon::eAccessDenied;
  RepairHipsSettings(settings, parentalControl);
  EXPECT_THAT(Ids(), ElementsAre(2, 1, HipsApplication::kGroup | 7, 3));
  EXPECT_EQ(settings.applications.children[0].children.at(0).parentId, 2u);
  EXPECT_THAT(settings.applications.children[3].memberIds, ElementsAre(2, 1, 9));
  std::vector<std::uint32_t> ruled;
  for (const auto& rule : settings.rules) ruled.push_back(rule.applicationId);
  EXPECT_THAT(ruled, ElementsAre(0, 2, 1)) << "nobody knows the program 9";
  EXPECT_THAT(AllowedTo(0), ElementsAre(1, 2)) << "also when the application control fails later";
  EXPECT_THAT(AllowedTo(1), ElementsAre(2, 1, 9)) << "the default user's";
  EXPECT_THAT(AllowedTo(2), ElementsAre(2, 1, 9));
  EXPECT_EQ(manager->removals, 1);
}

TEST_F(HipsRepair, TheParentalControlKeepsProgramsThatHaveTheirNewIdsAlready) {
  manager->ids = {{u"one", 11}, {u"two", 12}, {u"below", 6}};
  const CHipsSettings former = settings;
  RepairHipsSettings(settings, parentalControl);
  settings = former;  // the machine has lost its power before they were stored
  RepairHipsSettings(settings, parentalControl);
  EXPECT_THAT(AllowedTo(0), ElementsAre(12, 11));
}

TEST_F(HipsRepair, RightIdsAndUnknownOnesChangeNothing) {
  manager->ids = {{u"one", 2}, {u"two", 1}};
  RepairHipsSettings(settings, parentalControl);
  EXPECT_THAT(Ids(), ElementsAre(1, 2, HipsApplication::kGroup | 7, 3));
  EXPECT_EQ(settings.rules.size(), 4u);
  EXPECT_THAT(core.tracer->Text(), HasSubstr("Failed to repair Hips settings"));
  EXPECT_THAT(core.calls->Take(), Not(::testing::Contains("SetProcessMonitorStorageInitialized")));

  manager->ids = {{u"one", 1}, {u"two", 2}, {u"below", 5}};
  RepairHipsSettings(settings, parentalControl);
  EXPECT_EQ(settings.rules.size(), 3u);
  EXPECT_THAT(AllowedTo(0), ElementsAre(2, 1, 9));
  EXPECT_EQ(manager->removals, 0);
  EXPECT_THAT(core.calls->Take(), ::testing::Contains("SetProcessMonitorStorageInitialized"));
}

TEST_F(HipsRepair, OtherSettingsGetTheIdsWithoutBeingTakenForThoseInUse) {
  settings.defaultRules = settings.rules;
  manager->ids = {{u"two", 1}, {u"below", 6}};
  EXPECT_EQ(TakeAppIdsFromProcmon(settings), qon::sOk);
  EXPECT_THAT(Ids(), ElementsAre(1, HipsApplication::kGroup | 7, 3)) << "nobody knows the first";
  EXPECT_EQ(settings.rules[2].applicationId, 1u);
  EXPECT_EQ(settings.defaultRules[2].applicationId, 1u);
  EXPECT_EQ(manager->removals, 0);
  EXPECT_THAT(core.calls->Take(), Not(::testing::Contains("SetProcessMonitorStorageInitialized")));
}

TEST_F(HipsRepair, OneOfTwoProgramsWithTheSameIdIsAChange) {
  settings.applications.children[1].id = 1;
  manager->ids = {{u"one", 8}, {u"two", 1}, {u"below", 5}};
  RepairHipsSettings(settings, parentalControl);
  EXPECT_EQ(settings.applications.children[0].id, 8u);
  EXPECT_EQ(manager->removals, 1);
}

struct Customizer final : qon::Object<IHipsSettingsCustomizer> {
  bool MergeSettingsWithDatabase(qon::RecordRef settings) override {
    gotSettings.push_back(bool(settings));
    return true;
  }
  std::vector<bool> gotSettings;
};

TEST_F(HipsRepair, ProfilesWithoutSuchSettingsAreLeftAlone) {
  manager->ids = {{u"one", 4}, {u"two", 2}, {u"below", 5}};
  const auto customizer = qon::MakeObject<Customizer>();
  core.Register<IHipsSettingsCustomizer>(customizer);
  tessel::cProfileTree profiles;
  profiles.name = u"Product";
  CustomizeHipsSettings(profiles);
  CoordinateAppIdsWithProcmonForProfiles(profiles);
  EXPECT_EQ(manager->removals, 0);

  profiles.children.resize(2);
  profiles.children[0].name = u"ParCtl";
  profiles.children[0].m_cfg.m_settings = qon::anyptr_t(parentalControl);
  profiles.children[1].name = u"hips";
  profiles.children[1].m_cfg.m_settings = qon::anyptr_t(settings);
  CustomizeHipsSettings(profiles);
  CoordinateAppIdsWithProcmonForProfiles(profiles);
  EXPECT_EQ(manager->removals, 1);
  EXPECT_THAT(AllowedTo(0), ElementsAre(2, 4));
  EXPECT_THAT(customizer->gotSettings, ElementsAre(false, true));
}

}  // namespace
}  // namespace bl::upgrade
