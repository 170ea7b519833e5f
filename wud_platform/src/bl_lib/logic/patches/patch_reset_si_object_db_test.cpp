#include "patch_reset_si_object_db.h"

#include <gmock/gmock.h>

#include "platform/product/system_interceptors.h"
#include "platform/testing/clock.h"
#include "qon/utf.h"
#include "wud_platform/src/bl_lib/testing/test_environment.h"

namespace bl {
namespace {

struct Hotfix final : qon::Object<IProductHotfix> {
  std::u16string GetProductHotfix() override { return list; }
  bool IsServiceUsingLatestBinaries() override { return isLatest; }
  std::u16string list;
  bool isLatest = false;
};
struct Database final : qon::Object<product::IInterceptorsObjectDb> {
  qon::result_t Reset() override { return ++resets, result; }
  qon::result_t result = qon::eAccessDenied;
  int resets = 0;
};

TEST(PatchResetSIObjectDBTest, ResetsAfterFixesThatChangeTheService) {
  const struct {
    bool isLatest;
    const char16_t* list;
    int resets;
  } cases[] = {{true, u"", 0},   {false, u"", 1},    {false, u"aBc", 1}, {false, u"F", 1},
               {false, u"g", 0}, {false, u"a.b", 0}, {false, u"a1", 0}};
  for (const auto& c : cases) {
    TestEnvironment host;
    const auto hotfix = qon::MakeObject<Hotfix>();
    const auto database = qon::MakeObject<Database>();
    hotfix->isLatest = c.isLatest;
    hotfix->list = c.list;
    host.Register<product::IInterceptorsObjectDb>(database);
    MakeLogic<PatchResetSIObjectDB>(host.Environment(), hotfix);
    EXPECT_EQ(database->resets, c.resets) << c.isLatest << qon::ToUtf8(c.list);
    const bool isTraced = host.tracer->Text().find("300 ") != std::string::npos;
    EXPECT_EQ(isTraced, c.resets == 1) << "a reset that fails does not end the start";
  }
}

TEST(PatchResetSIObjectDBTest, ResetsAgainUntilItSucceeds) {
  fake::StoppedClock clock;
  TestEnvironment host;
  const auto database = qon::MakeObject<Database>();
  host.Register<product::IInterceptorsObjectDb>(database);
  const qon::objptr_t<IProductHotfix> hotfix = qon::MakeObject<Hotfix>();
  const auto component = MakeLogic<PatchResetSIObjectDB>(host.Environment(), hotfix);
  database->result = qon::sOk;
  clock.Advance(100'000);
  EXPECT_EQ(database->resets, 2);
}

}  // namespace
}  // namespace bl
