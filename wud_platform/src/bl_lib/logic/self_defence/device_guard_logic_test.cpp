/*
 * Checks that the answer follows the host between calls and falls back to false when the host has
 * no system information.
 */
#include "device_guard_logic.h"

#include <gtest/gtest.h>

#include "platform/testing/system_info.h"
#include "wud_platform/src/bl_lib/testing/test_environment.h"

namespace bl {
namespace {

TEST(DeviceGuardLogic, AsksTheHostEachTime) {
  TestEnvironment host;
  const auto logic = MakeLogic<DeviceGuardLogic>(host.Environment());
  // Starts as true, so that the false below must have been written by the call.
  bool isOn = true;
  EXPECT_EQ(logic->IsDeviceGuardEnabled(isOn), qon::sOk);
  EXPECT_FALSE(isOn);
  host.Get<fake::SystemInfo>().isDeviceGuardOn = true;
  EXPECT_EQ(logic->IsDeviceGuardEnabled(isOn), qon::sOk);
  EXPECT_TRUE(isOn);
  host.Remove<qon::ISystemInfo>();
  EXPECT_LT(logic->IsDeviceGuardEnabled(isOn), 0);
  EXPECT_FALSE(isOn);
}

}  // namespace
}  // namespace bl
