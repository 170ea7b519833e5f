#include "product_info_provider.h"

#include <gtest/gtest.h>

#include "platform/tessel/records/product_settings.h"
#include "platform/testing/drive_root.h"
#include "platform/testing/machine.h"
#include "platform/windows/registry.h"
#include "wud_platform/bl/interfaces/machine_id.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl {
namespace {

struct MachineId final : qon::Object<IMachineIdService> {
  std::u16string id;
  qon::result_t GetMachineId(std::u16string& out, bool) override { return out = id, qon::sOk; }
};

class ProductInfoProviderTest : public ::testing::Test {
 protected:
  ProductInfo Refresh() {
    provider.Refresh();
    return provider.GetProductInfo();
  }

  fake::DriveRoot drives;
  fake::Machine machine;
  TestCore core;
  ProductInfoProvider provider{core.Environment()};
};

TEST_F(ProductInfoProviderTest, GathersWhatThereIs) {
  const auto machineId = qon::MakeObject<MachineId>();
  core.Register(qon::objptr_t<IMachineIdService>(machineId));
  machineId->id = u"{01020304-0506-0708-090a-0B0C0D0E0F10}";
  core.environment->Set(u"InstallDate", u"0");
  core.environment->Set(u"WodkID", u"42");
  core.environment->Set(u"ProductVersion", u"16.0.1.445");
  ProductInfo info = Refresh();
  EXPECT_EQ(info.installDate, 62135596800u * 100000000u);
  EXPECT_EQ(info.machineId[0], 1);
  EXPECT_EQ(info.machineId[15], 16);
  EXPECT_EQ(info.wodkId, 42u);
  EXPECT_EQ(info.productVersion, u"16.0.1.445");
  EXPECT_EQ(info.isInteractive, 1u);
  EXPECT_EQ(provider.GetOsInfo().name, "10");

  machineId->id = u"01020304-0506-0708-090a-0B0C0D0E0F1";
  core.environment->Set(u"WodkID", u"none");
  info = Refresh();
  EXPECT_EQ(info.machineId[0], 0);
  EXPECT_EQ(info.wodkId, 0u);

  machineId->id += u'0';
  provider.UpdateDynamicInfo();
  EXPECT_EQ(provider.GetProductInfo().machineId[0], 1);
}

TEST_F(ProductInfoProviderTest, FollowsTheSettingOfTheProduct) {
  provider.Refresh();
  tessel::cProductSettings settings;
  settings.m_bInteractive = 0;
  core.tasks.SetProfileInfo("Product", settings);
  EXPECT_EQ(provider.GetProductInfo().isInteractive, 1u);
  provider.UpdateDynamicInfo();
  EXPECT_EQ(provider.GetProductInfo().isInteractive, 0u);
}

TEST_F(ProductInfoProviderTest, LooksForTheLocalizationInTheRegistry) {
  core.environment->Remove(u"Localization");
  EXPECT_EQ(Refresh().localization, u"#1:8000004B:2");
  windows::RegistryKey key;
  key.Create(windows::HKEY_LOCAL_MACHINE, u"Software\\MorvathLab\\OXR16.0.1\\environment");
  EXPECT_EQ(Refresh().localization, u"#2:8000004B:2");
  key.SetValue(u"Localization", windows::RegistryValue::Dword(7));
  EXPECT_EQ(Refresh().localization, u"#3:8000005D:0");
  key.SetValue(u"Localization", windows::RegistryValue::Text(u"de-DE"));
  EXPECT_EQ(Refresh().localization, u"de-DE");
}

}  // namespace
}  // namespace bl
