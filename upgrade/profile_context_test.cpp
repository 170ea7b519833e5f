#include "upgrade/profile_context.h"

#include "platform/tessel/records/product_settings.h"
#include "upgrade/testing/upgrade_test.h"

namespace bl::upgrade {
namespace {

using tessel::cNotificationSettings;
using tessel::cProductSettings;
using tessel::cProfileTree;
using testing::ElementsAre;

struct ProfileContextTest : UpgradeTest {
  ProfileContextTest() {
    product.name = u"Product";
    product.m_cfg.m_settings = qon::anyptr_t(cProductSettings());
    product.children.resize(2);
    product.children[0].name = u"Protection";
    product.children[0].children.resize(1);
    product.children[0].children[0].name = u"HipsTask";
    product.children[1].name = u"Updater";
    kept = product.m_cfg.m_settings;
    EXPECT_EQ(context.LoadFromProfile(&product), qon::sOk);
  }
  cProductSettings& Settings() { return *product.m_cfg.m_settings.As<cProductSettings>(); }

  cProfileTree product;
  qon::anyptr_t kept;  // as the task manager has it
  ProfileContext context;
};

TEST_F(ProfileContextTest, ShowsProfilesAndTheirSettingsAsKeys) {
  for (const char16_t* path :
       {u"Product", u"Product\\settings", u"Product\\settings\\ProxySettings",
        u"Product\\profiles\\Protection\\profiles\\HipsTask", u"Product\\profiles\\Updater"}) {
    EXPECT_TRUE(Has(context, path)) << qon::ToUtf8(path);
  }
  EXPECT_EQ(context.SelectPath(u"Updater\\profiles"), qon::eNotFound);
  std::vector<std::u16string> names;
  EXPECT_EQ(context.ListChildren(names), qon::eNotImplemented);
  context.SelectPath(u"Product\\profiles");
  EXPECT_EQ(context.ListChildren(names), qon::sOk);
  EXPECT_THAT(names, ElementsAre(u"Protection", u"Updater"));
  EXPECT_EQ(ProfileContext().LoadFromProfile(nullptr), qon::eInvalidArgument);
  EXPECT_EQ(ProfileContext().SelectPath(u"Product"), qon::eNotFound);
}

TEST_F(ProfileContextTest, WritesIntoTheRecordAndNobodyElses) {
  const struct {
    const char16_t* path;
    const char16_t* name;
    SettingsValue value;
    result_t result;
  } kCases[] = {
      {u"Product", u"level", Number(1), qon::sOk},
      {u"Product\\settings", u"BackupDays", Number(12), qon::sOk},
      {u"Product\\settings", u"QuarantineDays", {SettingsValue::kNumber, {13}}, qon::sOk},
      {u"Product\\settings",
       u"SettingsVersion",
       {SettingsValue::kNarrowText, {'1', '5'}},
       qon::sOk},
      {u"ProxySettings", u"ProxyHost", Text(u"proxy"), qon::sOk},
      {u"ProxySettings", u"ProxyHost", Number(5), qon::eNotSupported},
      {u"ProxySettings", u"proxyhost", Text(u"other"), qon::eNotFound},
      {u"Product\\settings", u"ProxySettings", Text(u"other"), qon::eNotFound},
  };
  for (const auto& [path, name, value, result] : kCases) {
    context.SelectPath(path);
    EXPECT_EQ(context.SetValue(name, value), result) << qon::ToUtf8(name);
  }
  EXPECT_EQ(product.m_cfg.level, 1);
  EXPECT_EQ(Settings().BackupDays, 12u);
  EXPECT_EQ(Settings().QuarantineDays, 13u);
  EXPECT_EQ(Settings().SettingsVersion, u"15");
  EXPECT_EQ(Settings().ProxySettings.ProxyHost, u"proxy");
  EXPECT_EQ(GetText(context, u"Product\\settings", u"BackupDays"), u"12");
  EXPECT_EQ(kept.As<cProductSettings>()->BackupDays, 30u);
}

TEST_F(ProfileContextTest, TakesOverWhatTheSourceNames) {
  tessel::RegistryKey top = MakeOldSettings(16);
  top.Create(u"Product\\profiles\\Protection\\profiles").keys.Take(u"HipsTask");
  top.Create(u"Product\\profiles\\HipsTask").SetValue(u"level", Number(7));  // of another profile
  const auto source = Load(top);
  source->SelectPath(u"Product");
  EXPECT_EQ(context.ReplaceFrom(*source), qon::eNotFound);
  context.SelectPath(u"Product");
  Settings().HypervisorAllowed = 5;
  Settings().m_NotificationSettings.children.resize(3);
  ASSERT_EQ(context.ReplaceFrom(*source), qon::sOk);
  EXPECT_EQ(Settings().BackupDays, 41u);
  EXPECT_EQ(Settings().HypervisorAllowed, 5u);
  ASSERT_EQ(Settings().m_NotificationSettings.children.size(), 1u);
  EXPECT_EQ(Settings().m_NotificationSettings.children[0].subId, 7u);
  EXPECT_EQ(product.children[0].m_cfg.level, 1);
  EXPECT_EQ(product.children[0].children[0].m_cfg.level, 0);
  EXPECT_EQ(product.children.size(), 2u);
}

TEST_F(ProfileContextTest, GivesAndTakesStructuresAndLists) {
  qon::anyptr_t copy;
  EXPECT_EQ(context.LoadStruct(cProductSettings::serid, copy), qon::eNotImplemented);
  context.SelectPath(u"Product\\settings");
  EXPECT_EQ(context.LoadStruct(cNotificationSettings::serid, copy), qon::eInvalidType);
  EXPECT_EQ(context.LoadStruct(cProductSettings::serid, copy), qon::sOk);
  EXPECT_NE(copy.Value(), product.m_cfg.m_settings.Value());
  std::vector<qon::anyptr_t> elements;
  EXPECT_EQ(context.LoadArray(cProductSettings::serid, elements), qon::eNotSupported);
  context.SelectPath(u"Updater\\settings");
  EXPECT_EQ(context.LoadStruct(cProductSettings::serid, copy), qon::eUnexpected);

  context.SelectPath(u"m_NotificationSettings\\children");
  elements.emplace_back(cNotificationSettings{.eventId = 4});
  EXPECT_EQ(context.StoreArray(cProductSettings::serid, elements), qon::eNotFound);
  EXPECT_EQ(context.StoreArray(cNotificationSettings::serid, elements), qon::sOk);
  ASSERT_EQ(Settings().m_NotificationSettings.children.size(), 1u);
  elements.clear();
  EXPECT_EQ(context.LoadArray(cNotificationSettings::serid, elements), qon::sOk);
  ASSERT_EQ(elements.size(), 1u);
  EXPECT_EQ(elements[0].As<cNotificationSettings>()->eventId, 4u);

  const auto source = Load(MakeOldSettings(16));
  source->SelectPath(u"m_NotificationSettings\\children");
  EXPECT_EQ(context.LoadArrayFrom(*source), qon::sOk);
  EXPECT_EQ(Settings().m_NotificationSettings.children[0].eventId, 3u);
  elements.assign(1, qon::anyptr_t(cProductSettings()));
  EXPECT_EQ(context.StoreArray(cNotificationSettings::serid, elements), qon::eInvalidType);
  EXPECT_EQ(Settings().m_NotificationSettings.children.size(), 1u);
}

}  // namespace
}  // namespace bl::upgrade
