#include "user_defaults.h"

#include "platform/tessel/records/parental_control.h"
#include "platform/testing/accounts.h"
#include "upgrade/testing/upgrade_test.h"

namespace bl::upgrade {
namespace {

using tessel::cParCtlSettings;
using tessel::cPerUserSettings;
using ::testing::ElementsAre;

struct UserDefaults : UpgradeTest {
  UserDefaults() {
    profiles.name = u"Product";
    profiles.children.resize(2);
    profiles.children[0].name = u"ParCtl";
    profiles.children[0].m_cfg.m_settings = qon::anyptr_t(cParCtlSettings());
    profiles.children[1].name = u"Anti_Spam";
    profiles.children[1].m_cfg.m_settings = qon::anyptr_t(tessel::cAntiSpamSettings());
  }
  std::vector<std::u16string> Users() const {
    std::vector<std::u16string> users;
    for (const auto& user : profiles.children[0].m_cfg.m_settings.As<cPerUserSettings>()->users) {
      EXPECT_TRUE(user.settings.As<tessel::cParCtlUserSettings>());
      users.push_back(user.sid);
    }
    return users;
  }

  tessel::cProfileTree profiles;
};

TEST_F(UserDefaults, EveryUserOfTheOldSettingsGetsSettingsOnce) {
  const auto old = Load({u"Product\\profiles\\Anti_Spam", u"Product\\profiles\\ParCtl"});
  const auto create = [&](const char16_t* profile) {
    return CreateDefaultUserSettingsFromContext(profile, *old, profiles);
  };
  EXPECT_EQ(create(u"ParCtl"), 3) << "it has no users";
  EXPECT_EQ(create(u"WebToolBar"), 3) << "it has no such profile";

  cParCtlSettings settings;
  settings.users = {{u"S-1-5-21", {}}, {u"S-1-5-22", {}}};
  old->SelectPath(u"profiles/ParCtl");
  EXPECT_EQ(old->StoreStruct(u"settings", settings), 0);
  EXPECT_EQ(create(u"ParCtl"), 0);
  EXPECT_EQ(create(u"ParCtl"), 0);
  EXPECT_THAT(Users(), ElementsAre(u"S-1-5-21", u"S-1-5-22"));
}

TEST_F(UserDefaults, AccountsGetSettingsWhereTheProfileKeepsThemApart) {
  host.Get<fake::UserAccounts>().Add(u"guest", u"S-1-5-23");
  EXPECT_EQ(CreateDefaultUserSettingsForAccounts(u"ParCtl", profiles), 0);
  EXPECT_THAT(Users(), ElementsAre(u"S-1-5-23"));
  EXPECT_EQ(CreateDefaultUserSettingsForAccounts(u"Anti_Spam", profiles), 3);
  profiles.children[1].m_cfg.m_settings = qon::anyptr_t(cPerUserSettings());
  EXPECT_EQ(CreateDefaultUserSettingsForAccounts(u"Anti_Spam", profiles), 3)
      << "nobody knows what these users' settings are";
}

TEST_F(UserDefaults, BackupsAreFoundByTheBeginningOfTheirNames) {
  const auto old = Load({u"Product\\profiles\\Backup$2", u"Product\\profiles\\MyBackup$",
                         u"Product\\profiles\\Backup$"});
  std::vector<std::u16string> names{u"x"};
  EXPECT_EQ(FindBackupProfiles(*old, names), 0);
  EXPECT_THAT(names, ElementsAre(u"Backup$2", u"Backup$"));
  EXPECT_EQ(FindBackupProfiles(*Load({}), names), qon::eNotFound);
}

}  // namespace
}  // namespace bl::upgrade
