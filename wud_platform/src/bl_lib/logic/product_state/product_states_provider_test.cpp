#include "product_states_provider.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl {
namespace {

using ::testing::ElementsAre;

TEST(ProductStatesProvider, ShowsAndChangesTheItems) {
  TestCore core;
  const auto states = MakeLogic<ProductStatesProvider>(core.Environment());
  int changes = 0;
  core.Signals().OnProductStateChanged.Connect([&](const ProductStateChange&) { ++changes; });
  ProductStateWriterGuard(states.Get())->AddItem("Old", NotifyNone);
  EXPECT_EQ(changes, 1);

  std::vector<std::string> current, previous, pending;
  {
    ProductStateWriterGuard writer(states.Get());
    EXPECT_EQ(writer->RemoveItem("Old"), qon::sOk);
    writer->AddItem("B", NotifyIfNew);
    writer->AddItem("A", NotifyNone);
    writer->GetItems(current, previous);
    EXPECT_THAT(current, ElementsAre("A", "B"));
    EXPECT_THAT(previous, ElementsAre("Old"));
    writer->GetPendingItems(pending);
    EXPECT_THAT(pending, ElementsAre("B"));

    bool present = false;
    EXPECT_EQ(states->IsItemPresent("A", present), qon::sOk);
    EXPECT_TRUE(present);
    writer->WasPresent("A", present);
    EXPECT_FALSE(present);
    ItemChange change;
    writer->GetItemChange("Old", change);
    EXPECT_EQ(change, ItemDisappeared);
  }
  EXPECT_EQ(changes, 2);
  states->GetItems(current);
  EXPECT_THAT(current, ElementsAre("A", "B"));

  ProductStateWriterGuard(states.Get())->MarkProductStateChanged();
  EXPECT_EQ(changes, 3);
  ProductStateWriterGuard(states.Get())->RemoveAllItems();
  states->GetItems(current);
  EXPECT_THAT(current, ElementsAre());
}

TEST(ProductStatesProvider, GivesNoWriterOnceTheCoreIsGone) {
  TestCore core;
  const auto states = MakeLogic<ProductStatesProvider>(core.Environment());
  core.Environment().ForgetCore();
  bool present = false;
  EXPECT_LT(states->IsItemPresent("A", present), 0);
  EXPECT_THROW(ProductStateWriterGuard{states.Get()}, qon::CheckResultFailedException);
}

}  // namespace
}  // namespace bl
