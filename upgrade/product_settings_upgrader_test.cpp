#include "upgrade/product_settings_upgrader.h"

#include <gmock/gmock.h>

#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl {
namespace {

TEST(ProductSettingsUpgrader, ChecksWhatItIsAsked) {
  TestCore core;
  const auto upgrader = MakeLogic<ProductSettingsUpgrader>(core.Environment());
  EXPECT_EQ(upgrader->Upgrade(u"C:\\install.cfg", 1), qon::eInvalidArgument);
  EXPECT_EQ(upgrader->Upgrade(u"", 0), qon::eInvalidArgument);
  EXPECT_EQ(upgrader->Upgrade(u"C:\\install.cfg", 2), qon::Code(0x80000060)) << "no such file";
}

}  // namespace
}  // namespace bl
