#include "threat_settings_provider.h"

#include <gtest/gtest.h>

#include "wud_platform/bl/product_sync_data.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl {
namespace {

TEST(ThreatSettingsProviderLogic, ReadsTheProductsSettings) {
  TestCore core;
  const auto provider = MakeLogic<ThreatSettingsProviderLogic>(core.Environment());
  for (const std::uint32_t value : {0u, 1u, 7u}) {
    ProductSyncDataAccessor(core.Core(), true)
        .GetData()
        .GetStateData()
        .Set(&tessel::cBLBaseSettings::EnableThreatSettings, value);
    EXPECT_EQ(provider->IsEnabled(), value ? qon::sOk : qon::sFalse);
  }
}

}  // namespace
}  // namespace bl
