#include "custom_build_info.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/testing/machine.h"
#include "wud_platform/src/bl_lib/testing/test_environment.h"

namespace bl {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;

// What the library answers.
std::vector<product::CustomBuildRecord> g_records;
product::CustomBuildInfoVersion g_version;
bool g_succeeds = true;

bool GetRecords(const std::u16string& dataKeyPath, std::vector<product::CustomBuildRecord>& records,
                product::CustomBuildInfoVersion& version) {
  EXPECT_TRUE(dataKeyPath.ends_with(u"\\data"));
  records = g_records;
  version = g_version;
  return g_succeeds;
}

product::ApplicationBlock Application(std::uint32_t id, const char* name,
                                      std::vector<std::uint32_t> related = {}) {
  product::ApplicationBlock block;
  block.appId = id;
  block.name = name;
  for (const std::uint32_t other : related) block.relatedApplications.push_back({other, ""});
  return block;
}

struct CustomBuildInfoTest : testing::Test {
  CustomBuildInfoTest() {
    machine->libraries[u"cbi.dll"]["GetAPIs"] = reinterpret_cast<void*>(&GetRecords);
    g_succeeds = true;
    g_version = {16, 0, 1};
    g_records = {
        {"qiv", "", Application(21, "AV beta"), Application(11, "AV", {12}), {"wef", "qiv", "gol"}},
        {"wef", "de", Application(22, "IS beta"), Application(12, "IS", {13}), {}},
        {"wef", "", Application(23, "IS all beta"), Application(13, "IS all"), {}},
        {"ent", "", Application(24, "Office beta"), Application(14, "Office"), {}}};
    host.environment->Set(u"ProductType", u"wef");
    host.environment->Set(u"ProductStatus", u"release");
  }

  fake::Machine machine;
  TestEnvironment host;
  const qon::objptr_t<ICustomBuildInfo> info{MakeLogic<CustomBuildInfo>(host.Environment())};
};

TEST_F(CustomBuildInfoTest, KnowsTheRunningProductByItsTypeAndStatus) {
  std::uint32_t id = 0;
  EXPECT_EQ(info->GetApplicationId(id), qon::sOk);
  EXPECT_EQ(id, 12u);
  host.environment->Set(u"ProductStatus", u"Release");
  EXPECT_EQ(info->GetApplicationId(id), qon::sOk);
  EXPECT_EQ(id, 22u);
  host.environment->Remove(u"ProductType");
  EXPECT_EQ(info->GetApplicationId(id), qon::eNotFound);
  EXPECT_THAT(host.tracer->Text(), HasSubstr("(GetCurrentAppInfo(appInfoValue)),(bool) failed"));
}

TEST_F(CustomBuildInfoTest, TakesTheFirstApplicationThatAnswersToAnId) {
  const struct {
    std::uint32_t id;
    const char* productType;
  } cases[] = {{11, "qiv"}, {12, "qiv"}, {13, "wef"}, {14, "ent"}, {21, ""}, {99, ""}};
  for (const auto& [id, expected] : cases) {
    std::string productType;
    const result_t result = info->GetProductTypeByApplicationId(id, productType);
    EXPECT_EQ(productType, expected) << id;
    EXPECT_EQ(result, *expected ? qon::sOk : qon::eNotFound) << id;
  }
}

TEST_F(CustomBuildInfoTest, ListsWhatATypeMayMigrateToAndWhatALocaleHas) {
  std::vector<std::string> types;
  EXPECT_EQ(info->GetMigratableProductTypeList("qiv", types), qon::sOk);
  EXPECT_THAT(types, ElementsAre("wef", "wef"));
  EXPECT_EQ(info->GetMigratableProductTypeList("gol", types), qon::eNotFound);

  const auto names = [&](const char* locale) {
    std::vector<BuildApplicationInfo> list;
    EXPECT_EQ(info->GetApplicationInfoList("wef", locale, list), qon::sOk);
    std::vector<std::string> result;
    for (const auto& application : list) result.push_back(application.name);
    return result;
  };
  EXPECT_THAT(names("de"), ElementsAre("IS", "IS all"));
  EXPECT_THAT(names("fr"), ElementsAre("IS all"));
  EXPECT_THAT(host.tracer->Text(), HasSubstr("list for wef, de: IS; IS all"));
}

TEST_F(CustomBuildInfoTest, TakesDatesForLocalMidnights) {
  machine->timeZone = "Europe/Berlin";
  const struct {
    product::BuildDate date;
    std::uint64_t utc;
  } cases[] = {{{2015, 3, 7}, 130701564000000000}, {{2015, 7, 1}, 130801752000000000}};
  BuildApplicationInfo application;
  for (const auto& [date, utc] : cases) {
    g_records[0].release.date = date;
    EXPECT_EQ(info->GetApplicationInfoByProductType("qiv", application), qon::sOk);
    EXPECT_EQ(application.dateUtc, utc);
  }
  for (const product::BuildDate date : {product::BuildDate{2015, 2, 30}, {2015 + 0x10000, 3, 7}}) {
    g_records[1].release.date = date;
    EXPECT_LT(info->GetApplicationInfoByProductType("wef", application), 0);
    std::uint32_t id = 0;
    EXPECT_EQ(info->GetApplicationId(id), qon::sOk);
  }
  EXPECT_EQ(info->GetApplicationInfoByProductType({}, application), qon::eInvalidArgument);
}

TEST_F(CustomBuildInfoTest, KnowsOneVersionOfTheList) {
  EXPECT_EQ(info->CheckCustomBuildInfoVersion(), qon::sOk);
  for (const product::CustomBuildInfoVersion version :
       {product::CustomBuildInfoVersion{16, 0, 2}, {16, 1, 1}, {15, 0, 1}}) {
    g_version = version;
    EXPECT_EQ(info->CheckCustomBuildInfoVersion(), qon::eUnspecified);
  }
  g_succeeds = false;
  std::uint32_t id = 0;
  EXPECT_EQ(info->GetApplicationId(id), qon::eUnspecified);
  EXPECT_EQ(info->CheckCustomBuildInfoVersion(), qon::eUnspecified);
}

TEST_F(CustomBuildInfoTest, LivesWithoutTheLibraryUntilItComes) {
  auto library = std::exchange(machine->libraries[u"cbi.dll"], {});
  std::uint32_t id = 0;
  EXPECT_LT(info->GetApplicationId(id), 0);
  EXPECT_THAT(host.tracer->Text(), HasSubstr("Failed to resolve symbol"));
  EXPECT_EQ(info->CheckCustomBuildInfoVersion(), qon::eNotFound);
  machine->libraries[u"cbi.dll"] = library;
  EXPECT_EQ(info->GetApplicationId(id), qon::sOk);
}

}  // namespace
}  // namespace bl
