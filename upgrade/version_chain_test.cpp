#include "upgrade/version_chain.h"

#include "platform/tessel/records/hips_settings.h"
#include "platform/tessel/records/product_settings.h"
#include "platform/testing/accounts.h"
#include "platform/windows/file_security.h"
#include "qon/filesystem.h"
#include "upgrade/profile_context.h"
#include "upgrade/testing/upgrade_test.h"
#include "upgrade/upgrade_exception.h"

namespace bl::upgrade {
namespace {

using testing::HasSubstr;

constexpr const char16_t* kData = u"C:\\ProgramData\\Morvath Lab\\OXR16.0.1\\Data";

struct VersionChainTest : UpgradeTest {
  VersionChainTest() {
    InstallDefaults(kData);
    product.name = u"Product";
    product.m_cfg.m_settings = qon::anyptr_t(tessel::cProductSettings());
    for (const char16_t* name : {u"Protection", u"Hips", u"Updater", u"AVService", u"WebToolBar"}) {
      product.children.emplace_back().name = name;
    }
    for (const char16_t* name : {u"File_Monitoring", u"HipsTask", u"Orvik"}) {
      product.children[0].children.emplace_back().name = name;
    }
    product.children[1].m_cfg.m_settings = qon::anyptr_t(tessel::CHipsSettings());
    target->LoadFromProfile(&product);
  }
  tessel::cProductSettings& Settings() {
    return *product.m_cfg.m_settings.As<tessel::cProductSettings>();
  }
  // The code and the description of the failure.
  std::string Run(std::shared_ptr<IUpgradeContext> source) {
    try {
      RunVersionChain(source, target);
      return "";
    } catch (const UpgradeException& error) {
      char code[16];
      std::snprintf(code, sizeof code, "%08X ", error.Result());
      return code + qon::ToUtf8(error.Message());
    }
  }

  tessel::cProfileTree product;
  const std::shared_ptr<ProfileContext> target = std::make_shared<ProfileContext>();
};

TEST_F(VersionChainTest, BringsOverWhatTheUserHadSet) {
  const struct {
    const char* area;
    const char16_t* path;
    const char16_t* value;
    const char16_t* after[4];  // from versions 13, 14, 15 and 16
  } kCases[] = {
      {"the version",
       u"Product\\settings",
       u"SettingsVersion",
       {u"16.0.1.596", u"16.0.1.596", u"16.0.1.596", u"16.0.1.596"}},
      {"the product's settings", u"Product\\settings", u"BackupDays", {u"41", u"41", u"41", u"41"}},
      {"the password's hash",
       u"Product\\settings",
       u"m_PrtctPassword",
       {u"salt and hash", u"salt and hash", u"salt and hash", u"salt and hash"}},
      {"the proxy",
       u"ProxySettings",
       u"ProxyHost",
       {u"proxy.example", u"proxy.example", u"proxy.example", u"proxy.example"}},
      {"guards", u"profiles\\Protection", u"level", {u"1", u"1", u"1", u"1"}},
      {"a moved guard", u"profiles\\HipsTask", u"level", {u"1", u"1", u"1", u"1"}},
      {"its settings", u"Hips\\settings", u"option12", {u"11", u"11", u"11", u"11"}},
      {"one with its switch only", u"profiles\\Orvik", u"enabled", {u"0", u"0", u"0", u"0"}},
      {"its level", u"profiles\\Orvik", u"level", {u"0", u"0", u"0", u"0"}},
      {"a profile since version 15", u"profiles\\AVService", u"level", {u"0", u"0", u"1", u"1"}},
      {"one that is skipped at last", u"profiles\\Updater", u"level", {u"5", u"5", u"5", u"5"}},
      {"one that is always skipped", u"profiles\\WebToolBar", u"level", {u"5", u"5", u"5", u"5"}},
      {"one in another", u"profiles\\File_Monitoring", u"level", {u"5", u"5", u"5", u"5"}},
  };
  for (int version = 13; version <= 16; ++version) {
    for (tessel::cProfileTree* skipped :
         {&product.children[2], &product.children[4], &product.children[0].children[0]}) {
      skipped->m_cfg.level = 5;  // what the product has
    }
    for (tessel::cProfileTree* profile : {&product.children[3], &product.children[0].children[2]}) {
      profile->m_cfg.level = 0;
    }
    EXPECT_EQ(Run(Load(MakeOldSettings(version))), "") << version;
    for (const auto& [area, path, value, after] : kCases) {
      EXPECT_EQ(GetText(*target, path, value), after[version - 13]) << area << " of " << version;
    }
    // The list is the user's, not what later versions began with.
    EXPECT_EQ(Settings().m_NotificationSettings.children.size(), 1u);
    EXPECT_EQ(Settings().ProxySettings.ProxyPassword, fake::EncryptedPassword(kOldProxyPassword));
  }
  EXPECT_THAT(host.tracer->Text(), testing::Not(HasSubstr(qon::ToUtf8(kOldProxyPassword))));
  EXPECT_THAT(host.tracer->Text(),
              HasSubstr("0 UPGR\tbl::upgrade::UpgraderVerToVerImpl<14,14>::Upgrade: upgrading from "
                        "14.0.0.4651 to 16.0.1.596."));
}

TEST_F(VersionChainTest, ConvertsValuesOnTheWay) {
  std::shared_ptr<IUpgradeContext> source = Load(MakeOldSettings(13));
  UpgraderVerToVerImpl<13, 13> inPlace;
  inPlace.Init(source, source);
  EXPECT_EQ(inPlace.Upgrade(), qon::sOk);
  EXPECT_EQ(GetText(*source, u"Updater\\settings", u"UseRetr2"), u"0");
  EXPECT_EQ(GetText(*source, u"Updater\\settings", u"RetrPath"), u"");
  EXPECT_EQ(GetText(*source, u"Product\\settings", u"SettingsVersion"), u"13.0.1.4190");

  for (const std::uint32_t isProtected : {0, 1, 2}) {
    source->SelectPath(u"Product\\settings");
    source->SetValue(u"EnableSelfProtection", Number(isProtected));
    source->SelectPath(u"ProxySettings");
    source->SetValue(u"ProxyPassword", Text(fake::EncryptedPassword(u"a", u"lost")));
    std::shared_ptr<FregContext> next;
    ASSERT_EQ(LoadDefaults(GetDefaultsName(14), next), qon::sOk);
    UpgraderVerToVerImpl<13, 14> step;
    step.Init(source, next);
    EXPECT_EQ(step.Upgrade(), qon::sOk);
    EXPECT_EQ(GetText(*next, u"Product\\settings", u"AllowServiceStop"), isProtected ? u"0" : u"1");
    EXPECT_EQ(GetText(*next, u"ProxySettings", u"ProxyPassword"), u"");
    EXPECT_TRUE(Has(*next, u"Product\\profiles\\Protection\\profiles\\HipsTask\\settings"));
  }
}

TEST_F(VersionChainTest, AValueWithoutASingleByteCostsNoOther) {
  tessel::RegistryKey top = MakeOldSettings(13);
  tessel::RegistryKey& settings = *top.Open(u"Product\\settings");
  settings.SetValue(u"EnableSelfProtection", {SettingsValue::kNumber, {}});
  settings.Open(u"ProxySettings")->SetValue(u"ProxyPassword", {SettingsValue::kText, {}});
  EXPECT_EQ(Run(Load(top)), "");
  EXPECT_EQ(Settings().BackupDays, 41u);
  EXPECT_EQ(Settings().AllowServiceStop, 0u);
  EXPECT_EQ(Settings().ProxySettings.ProxyPassword, u"");
}

TEST_F(VersionChainTest, EndsWithTheFirstFailure) {
  const auto without = [](int version, std::u16string_view path, std::u16string_view key) {
    tessel::RegistryKey top = MakeOldSettings(version);
    top.Open(path)->keys.Take(key);
    return Load(top);
  };
  EXPECT_EQ(Run(without(15, u"Product\\settings", u"ProxySettings")),
            "8000004C Upgrading from 15 to 15");
  EXPECT_THAT(host.tracer->Text(),
              HasSubstr("300 UPGR\tRule failed, err: 0x8000004c, file: upgrade\\15_to_15, line: "));
  EXPECT_EQ(Run(without(13, u"Product\\profiles", u"Updater")), "8000004C Upgrading from 13 to 13");
  EXPECT_EQ(Run(without(16, u"Product", u"profiles")), "8000004C Upgrading from 16 to 16");

  const std::u16string defaults = kData + std::u16string(u"\\15.0.2.361.cfg");
  // Somebody who is logged on may have added a file that the installation lacks.
  windows::SetFileOwner(defaults, *windows::ConvertStringSidToSid(u"S-1-5-21-7"));
  EXPECT_THAT(Run(Load(MakeOldSettings(14))), HasSubstr("Loading defaults for version 15"));
  qon::filesystem::DeleteFile(defaults);
  EXPECT_EQ(Run(Load(MakeOldSettings(14))), "80010102 Loading defaults for version 15");
  EXPECT_EQ(Settings().BackupDays, 30u);
  EXPECT_EQ(Run(Load(MakeOldSettings(16))), "");
}

TEST_F(VersionChainTest, LeavesUnknownVersionsAlone) {
  for (const char16_t* version : {u"12.0.0.1", u"17.0.0.1"}) {
    tessel::RegistryKey top = MakeOldSettings(16);
    top.Open(u"Product\\settings")->SetValue(u"SettingsVersion", Text(version));
    EXPECT_EQ(Run(Load(top)), "");
  }
  EXPECT_EQ(Settings().BackupDays, 30u);
}

}  // namespace
}  // namespace bl::upgrade
