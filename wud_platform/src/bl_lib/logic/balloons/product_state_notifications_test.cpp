/*
 * Checks the table in both directions, from an item to its notification and from a category to its
 * items.
 */
#include "product_state_notifications.h"

#include <gmock/gmock.h>

#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;

TEST(ProductStateNotifications, KnowsTheNotificationsOfTheItemsBothWays) {
  TestCore core;
  const auto map = MakeLogic<ProductStateNotifications>(core.Environment());
  enNotification id = eNtfNone;
  EXPECT_EQ(map->Map("BasesOldGrace", id), qon::sOk);
  EXPECT_EQ(id, eNtfAVBasesOld);
  // Differs from a known item only in case, which is enough to fail.
  EXPECT_LT(map->Map("basesold", id), 0);
  EXPECT_THAT(core.tracer->Text(), HasSubstr("Mapping for value basesold is not defined in "));

  std::set<std::string> critical;
  EXPECT_EQ(map->GetStatesByCategory(1, critical), qon::sOk);
  // The whole list in sorted order, as the set keeps it, so another item mapped to category 1 has
  // to be added here too.
  EXPECT_THAT(critical,
              ElementsAre("BasesVeryOld", "BasesVeryOldGrace", "HighRiskTasksDisabled",
                          "ProtectionDisabled", "ProtectionNotRunning", "ThreatsMalwareUntreated"));
}

}  // namespace
}  // namespace bl
