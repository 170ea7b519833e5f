#include "wud_platform/src/orvik/pyl_alert_customizer.h"

#include <gtest/gtest.h>

#include "platform/tessel/records/alerts.h"
#include "wud_platform/src/bl_lib/testing/test_environment.h"

namespace bl {
namespace {

TEST(PylAlertCustomizerLogic, TakesTheExclusionOutOfAlertsThatOfferMore) {
  TestEnvironment host;
  const auto logic = MakeLogic<PylAlertCustomizerLogic>(host.Environment());
  const std::pair<std::uint32_t, std::uint32_t> masks[] = {
      {0x20001, 1}, {0x20000, 0x20000}, {0x5, 0x5}};
  for (const auto& [before, after] : masks) {
    tessel::cAskObjectAction alert;
    alert.m_nAvailableActions = before;
    host.signals->AlertCustomization(qon::RecordRef(alert), 0, nullptr, nullptr);
    EXPECT_EQ(alert.m_nAvailableActions, after);
  }
  tessel::cTaskSettings other;
  host.signals->AlertCustomization(qon::RecordRef(other), 0, nullptr, nullptr);
}

}  // namespace
}  // namespace bl
