#include "product_hotfix.h"

#include <gmock/gmock.h>

#include "platform/tessel/records/statistics.h"
#include "platform/testing/machine.h"
#include "wud_platform/src/bl_lib/logic/settings/persistent_storage.h"
#include "wud_platform/src/bl_lib/testing/test_environment.h"

namespace bl {
namespace {

using ::testing::ElementsAre;

class ProductHotfixTest : public ::testing::Test {
 protected:
  ProductHotfixTest() { Restart(false); }

  void Restart(bool isFirstStart) {
    fixes = nullptr;
    fixes = MakeLogic<ProductHotfix>(host.Environment(),
                                     MakeLogic<PersistentStorage>(host.Environment()));
    fixes->SubscribeHotfixApplied([this](const std::u16string& name) { applied.push_back(name); });
    usedLatestBinaries = fixes->IsServiceUsingLatestBinaries();
    host.signals->OnObjectInitDone();
    host.signals->OnStartup(isFirstStart);
  }

  fake::Machine machine;
  TestEnvironment host;
  qon::objptr_t<ProductHotfix> fixes;
  std::vector<std::u16string> applied;
  bool usedLatestBinaries = false;
};

TEST_F(ProductHotfixTest, FixesWorkFromTheNextRestartOfTheMachineOn) {
  host.signals->OnComponentsInstalled(u"b.a");
  EXPECT_EQ(fixes->GetProductHotfixNew(), u"a.b");
  EXPECT_EQ(fixes->GetProductHotfix(), u"");
  Restart(false);
  EXPECT_EQ(fixes->GetProductHotfix(), u"");
  Restart(true);
  EXPECT_EQ(fixes->GetProductHotfix(), u"a.b");
  EXPECT_EQ(fixes->GetProductHotfixNew(), u"");
  EXPECT_THAT(std::exchange(applied, {}), ElementsAre(u"a", u"b"));

  host.signals->OnComponentsInstalled(u"b");
  EXPECT_EQ(fixes->GetProductHotfixNew(), u"");
  host.signals->OnComponentsInstalled(u"c..a");
  EXPECT_EQ(fixes->GetProductHotfixNew(), u"a.b.c");
  Restart(true);
  EXPECT_THAT(applied, ElementsAre(u"c"));
  tessel::cBLBaseStatistics statistics;
  host.signals->CollectStatistics(statistics);
  EXPECT_EQ(statistics.hotfix, u"a.b.c");
}

TEST_F(ProductHotfixTest, KnowsWhetherItsOwnBinariesWereReplaced) {
  EXPECT_FALSE(usedLatestBinaries);
  EXPECT_TRUE(fixes->IsServiceUsingLatestBinaries());
  host.signals->OnComponentsPendingInstall();
  EXPECT_FALSE(fixes->IsServiceUsingLatestBinaries());
  Restart(false);
  EXPECT_FALSE(usedLatestBinaries);
  Restart(false);
  EXPECT_TRUE(usedLatestBinaries);
}

}  // namespace
}  // namespace bl
