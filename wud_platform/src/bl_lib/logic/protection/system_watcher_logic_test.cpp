#include "system_watcher_logic.h"

#include <gtest/gtest.h>

#include "wud_platform/bl/product_sync_data.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl {
namespace {

TEST(SystemWatcherLogic, TellsTheSystemWatcherWhatItMayDo) {
  TestCore core;
  auto logic = MakeLogic<SystemWatcherLogic>(core.Environment());
  const auto find = [&] {
    qon::objptr_t<ISystemWatcherPermissions> permissions;
    core.Locator()->GetService(ISystemWatcherPermissions::publishedAs, 0, permissions.RefVoid());
    return permissions;
  };
  const auto permissions = find();
  ASSERT_TRUE(permissions);
  core.tasks.EnableProfile("SW2", true, false);
  EXPECT_EQ(permissions->CheckProfilePermission(), 1);
  core.tasks.EnableProfile("SW2", false, false);
  EXPECT_EQ(permissions->CheckProfilePermission(), qon::eProhibited);
  EXPECT_EQ(permissions->CheckPermission2(), 1);
  EXPECT_EQ(permissions->CheckPermission3(), 1);
  core.tasks.DeleteProfile("SW2");
  EXPECT_EQ(permissions->CheckProfilePermission(), qon::eNotFound);

  for (const bool isInteractive : {true, false}) {
    ProductSyncDataAccessor(core.Core(), true)
        .GetData()
        .GetStateData()
        .Set(&tessel::cProductSettings::m_bInteractive, isInteractive);
    bool answer = !isInteractive;
    EXPECT_EQ(logic->GetInteractiveMode(answer), qon::sOk);
    EXPECT_EQ(answer, isInteractive);
  }
  core.Signals().OnStop();
  EXPECT_FALSE(find());
}

}  // namespace
}  // namespace bl
