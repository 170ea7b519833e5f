#include <gmock/gmock.h>

#include "bl_statistics_provider.h"
#include "platform/tessel/records/statistics.h"
#include "test_statistics_provider.h"
#include "wud_platform/bl/product_sync_data.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl {
namespace {

using ::testing::HasSubstr;

TEST(StatisticsProviders, AnswerWithTheSettingsOrWhatATestHasSet) {
  TestCore core;
  const auto provider = MakeLogic<BlStatisticsProvider>(core.Environment());
  const auto overrides = MakeLogic<TestStatisticsProvider>(core.Environment());
  tessel::cProductSettings settings;
  settings.BasesOldDays = 3;
  ProductSyncDataAccessor(core.Core(), true).GetData().GetStateData().Assign(settings);

  tessel::cProductSettings answer;
  tessel::cTaskStatistics other;
  EXPECT_EQ(core.Signals().OverrideStatistics(answer), eNotHandled);
  EXPECT_EQ(core.Signals().GetStatistics(answer), qon::sOk);
  EXPECT_EQ(answer.BasesOldDays, 3u);
  EXPECT_EQ(core.Signals().GetStatistics(other), eNotHandled);

  settings.BasesOldDays = 5;
  EXPECT_EQ(overrides->SetOverride(settings), qon::sOk);
  settings.BasesOldDays = 6;
  EXPECT_EQ(core.Signals().OverrideStatistics(answer), qon::sOk);
  EXPECT_EQ(answer.BasesOldDays, 5u);
  EXPECT_EQ(core.Signals().OverrideStatistics(other), eNotHandled);
  EXPECT_THAT(core.tracer->Text(), HasSubstr("No found overrided statistics for IID="));
  EXPECT_EQ(overrides->ClearOverrides(), qon::sOk);
  EXPECT_EQ(core.Signals().OverrideStatistics(answer), eNotHandled);
}

}  // namespace
}  // namespace bl
