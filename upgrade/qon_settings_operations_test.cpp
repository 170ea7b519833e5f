#include "upgrade/qon_settings_operations.h"

#include "common/product_version_info.h"
#include "platform/testing/file_names.h"
#include "platform/testing/full_disk.h"
#include "platform/testing/machine.h"
#include "platform/windows/file.h"
#include "platform/windows/last_error.h"
#include "platform/windows/registry.h"
#include "qon/exception.h"
#include "qon/filesystem.h"
#include "upgrade/testing/upgrade_test.h"

namespace bl::upgrade {
namespace {

using qon::StorageContent;

struct QonSettingsOperationsTest : UpgradeTest {
  static std::shared_ptr<StorageContent> Node(std::vector<StorageContent::Member> members) {
    auto node = std::make_shared<StorageContent>();
    node->members = std::move(members);
    return node;
  }
  static StorageContent::Member Entry(const char* node, qon::variant_t name, bool withData = true) {
    auto entry = Node({{"name", std::move(name), nullptr}});
    if (withData) entry->members.push_back({"data", {}, Node({{"key", u"secret", nullptr}})});
    return {node, {}, entry};
  }
  static bool HasData(qon::IStorage& persistentData, const char* node) {
    qon::objptr_t<qon::IStorage> entry, data;
    EXPECT_EQ(persistentData.GetNode(node, entry.Ref()), qon::sOk);
    return entry->GetNode("data", data.Ref()) == qon::sOk;
  }
  std::size_t CountTempFiles() const { return fake::FileNames(u"C:\\Windows\\Temp\\*").size(); }
};

TEST_F(QonSettingsOperationsTest, LoadsACopyAndCanDropThePortalsData) {
  const auto data = Node(
      {Entry("first", u"QPX-agent"), Entry("second", u"qpx-AGENT"), Entry("third", u"QPX-agent2")});
  WriteQonSettings(kFile, {}, Node({{"a", u"b", nullptr}}), data);
  windows::SetFileAttributes(kFile, windows::FILE_ATTRIBUTE_READONLY);
  const auto before = windows::ReadWholeFile(kFile);
  for (const bool remove : {false, true}) {
    qon::objptr_t<qon::IStorage> settings, persistentData;
    std::u16string copy;
    ASSERT_EQ(LoadQonSettings(kFile, settings.Ref(), persistentData.Ref(), remove, copy), qon::sOk);
    qon::variant_t value;
    EXPECT_EQ(settings->GetValue("a", value), qon::sOk);
    EXPECT_EQ(HasData(*persistentData, "first"), !remove);
    EXPECT_EQ(HasData(*persistentData, "second"), !remove);
    EXPECT_TRUE(HasData(*persistentData, "third"));
    EXPECT_EQ(qon::filesystem::DeleteFile(copy), qon::sOk);
  }
  EXPECT_EQ(windows::ReadWholeFile(kFile), before);
}

TEST_F(QonSettingsOperationsTest, DamagedPersistentDataCostsNoOther) {
  const auto data = Node({Entry("first", u"QPX-agent", false),
                          Entry("second", 5u),
                          {"third", {}, Node({})},
                          Entry("last", u"QPX-agent")});
  WriteQonSettings(kFile, {}, Node({}), data);
  qon::objptr_t<qon::IStorage> settings, persistentData;
  std::u16string copy;
  ASSERT_EQ(LoadQonSettings(kFile, settings.Ref(), persistentData.Ref(), true, copy), qon::sOk);
  EXPECT_TRUE(HasData(*persistentData, "second"));
  EXPECT_FALSE(HasData(*persistentData, "last"));
}

TEST_F(QonSettingsOperationsTest, LeavesNoCopyBehindWhenItFails) {
  qon::objptr_t<qon::IStorage> settings, persistentData;
  std::u16string copy;
  EXPECT_EQ(LoadQonSettings(kFile, nullptr, persistentData.Ref(), false, copy),
            qon::eInvalidArgument);
  EXPECT_EQ(LoadQonSettings(kFile, settings.Ref(), persistentData.Ref(), false, copy),
            qon::eFileNotFound);
  WriteQonSettings(kFile, {}, nullptr, nullptr);
  EXPECT_EQ(LoadQonSettings(kFile, settings.Ref(), persistentData.Ref(), false, copy),
            qon::ePathNotFound);
  EXPECT_EQ(copy, u"");
  EXPECT_EQ(CountTempFiles(), 0u);

  WriteQonSettings(kFile, {}, Node({}), nullptr);
  EXPECT_EQ(LoadQonSettings(kFile, settings.Ref(), persistentData.Ref(), true, copy), qon::sOk);
  EXPECT_FALSE(persistentData);
}

TEST_F(QonSettingsOperationsTest, TakesOutTheOlderFrameworksSettings) {
  WriteQonSettings(kFile, MakeOldSettings(15), nullptr, nullptr);
  std::u16string extracted;
  ASSERT_EQ(ExtractTesselSettingsFile(kFile, extracted), qon::sOk);
  EXPECT_EQ(IsTesselSettingsFile(extracted), 1);
  EXPECT_EQ(IsTesselSettingsFile(kFile), 0);
  qon::filesystem::DeleteFile(extracted);
  {
    const fake::FullDisk disk;
    EXPECT_LT(ExtractTesselSettingsFile(kFile, extracted), 0);
  }
  drives.Write(kFile,
               "<root><tesselSettings><data type=\"15\">text</data></tesselSettings></root>");
  EXPECT_LT(ExtractTesselSettingsFile(kFile, extracted), 0);
  EXPECT_EQ(CountTempFiles(), 0u);
}

TEST_F(QonSettingsOperationsTest, KnowsWhetherThePortalKnowsTheProduct) {
  fake::Machine machine;
  EXPECT_FALSE(HasQpxCredentials());  // nothing was ever kept here
  windows::RegistryKey key;
  key.Create(windows::HKEY_LOCAL_MACHINE, LoadProductVersionInfo().GetRegistryRoot() + u"\\data");
  EXPECT_FALSE(HasQpxCredentials());
  const char16_t* const kName = u"OneTimeRegistrationSharedSecret";
  key.SetValue(kName, windows::RegistryValue::Text(u""));
  EXPECT_FALSE(HasQpxCredentials());
  key.SetValue(kName, windows::RegistryValue::Text(u"secret"));
  EXPECT_TRUE(HasQpxCredentials());
  machine->registryErrors[u"HKEY_LOCAL_MACHINE\\Software"] = windows::ERROR_ACCESS_DENIED;
  EXPECT_THROW(HasQpxCredentials(), qon::CheckResultFailedException);
  machine->registryErrors.clear();
  key.SetValue(kName, windows::RegistryValue::Dword(5));
  EXPECT_THROW(HasQpxCredentials(), qon::CheckFailedException);
}

}  // namespace
}  // namespace bl::upgrade
