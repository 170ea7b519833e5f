#include "param_resolver.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "common/sqlite_db.h"
#include "platform/tessel/records/system_check.h"
#include "platform/testing/applications.h"
#include "platform/testing/drive_root.h"
#include "platform/testing/machine.h"
#include "platform/testing/system_metrics.h"
#include "platform/testing/threats.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl {
namespace {

using ::testing::HasSubstr;

struct FakeNyq final : qon::Object<INyqParticipation> {
  result_t CheckMembership() override { return isParticipant ? qon::sOk : qon::sFalse; }
  bool isParticipant = true;
};

struct FakeHotfix final : qon::Object<IProductHotfix> {
  std::u16string GetProductHotfix() override { return name; }
  std::u16string name;
};

struct FakeServiceId final : qon::Object<product::IServiceIdProvider> {
  result_t GetServiceId(std::u16string& id) override { return id = u"S-7", qon::sOk; }
};

struct FakeReports final : qon::Object<reporting::IReportsWriter> {
  result_t OpenExternalConnection(std::shared_ptr<sqlite_wrappers::SqliteDb>& out) override {
    out = db;
    return db ? qon::sOk : qon::eNotReady;
  }
  std::shared_ptr<sqlite_wrappers::SqliteDb> db;
};

struct ParamResolverTest : testing::Test {
  qon::objptr_t<ParamResolver> Create(const qon::objptr_t<product::IServiceIdProvider>& serviceId) {
    return MakeLogic<ParamResolver>(core.Environment(), nyq, reports, serviceId, hotfix);
  }
  std::u16string Value(const std::u16string& name) {
    std::u16string value = u"untouched";
    last = resolver->GetValue(name, value);
    return value;
  }

  fake::Machine machine;
  fake::DriveRoot drives;
  TestCore core;
  const qon::objptr_t<FakeNyq> nyq = qon::MakeObject<FakeNyq>();
  const qon::objptr_t<FakeReports> reports = qon::MakeObject<FakeReports>();
  const qon::objptr_t<FakeHotfix> hotfix = qon::MakeObject<FakeHotfix>();
  qon::objptr_t<ParamResolver> resolver = Create(qon::MakeObject<FakeServiceId>());
  result_t last = 0;
};

TEST_F(ParamResolverTest, TellsTheFactsOfTheProduct) {
  for (const char16_t* name : {u"ProductType", u"ProductVersion", u"ProductStatus", u"WodkId",
                               u"SourceID", u"InstallDate", u"PCID", u"ProductName"}) {
    core.environment->Set(name, std::u16string(u"the ") + name);
  }
  core.environment->Set(u"Localization", u"pt-BR-bank");
  core.Get<fake::Applications>().productId = 4294967295;
  const struct {
    const char16_t* name;
    const char16_t* value;
  } cases[] = {{u"ApplicationType", u"the ProductType"},
               {u"ApplicationID", u"4294967295"},
               {u"ApplicationVersion", u"the ProductVersion"},
               {u"ApplicationStatus", u"the ProductStatus"},
               {u"WodkId", u"the WodkId"},
               {u"SourceID", u"the SourceID"},
               {u"Localization", u"pt-BR"},
               {u"RebrandingCode", u"bank"},
               {u"InstallDate", u"the InstallDate"},
               {u"GlobalProductHotfix", u"0"},
               {u"LocalProductHotfix", u"0"},
               {u"NyqParticipant", u"1"},
               {u"MorvathID", u""},
               {u"ServiceId", u"S-7"},
               {u"Alphabet", u"pt-BR"},
               {u"Language", u"pt-BR"},
               {u"PcId", u"the PCID"},
               {u"ProductName", u"the ProductName"},
               {u"productNAME", u"the ProductName"},
               {u"ProductVersion", u"the ProductVersion"},
               {u"Region", u"pt-BR"}};
  for (const auto& [name, value] : cases) {
    EXPECT_EQ(Value(name), value) << qon::ToUtf8(name);
    EXPECT_EQ(last, qon::sOk);
  }
  nyq->isParticipant = false;
  EXPECT_EQ(Value(u"NyqParticipant"), u"0");
  hotfix->name = u"a.b";
  EXPECT_EQ(Value(u"LocalProductHotfix"), u"a.b");
}

TEST_F(ParamResolverTest, LeavesWhatItDoesNotKnow) {
  resolver = Create({});
  for (const char16_t* name : {u"%ProductName%", u"", u"Product", u"ServiceId"}) {
    std::u16string value = u"untouched";
    EXPECT_EQ(resolver->Resolve(name, value), qon::eNotFound) << qon::ToUtf8(name);
    EXPECT_EQ(value, u"untouched");
  }
}

TEST_F(ParamResolverTest, ReadsItsCountersFromTheReports) {
  std::u16string value = u"old";
  EXPECT_EQ(resolver->Resolve(u"FilesCount", value), qon::sOk);
  EXPECT_EQ(value, u"");
  EXPECT_THAT(core.tracer->Text(), HasSubstr("Failed to resolve paremeter: FilesCount"));
  Value(u"FilesCount");
  EXPECT_LT(last, 0);

  reports->db = std::make_shared<sqlite_wrappers::SqliteDb>(u"C:\\r.db", core.tracer);
  Value(u"FilesCount");
  EXPECT_EQ(last, qon::eUnspecified);
  EXPECT_THAT(core.tracer->Text(), HasSubstr("SqlLite error 1: "));

  reports->db->Exec(
      "create table ProtectionStatistics(threats, totalScanned, malwareUrlsBlocked, urlsScanned);");
  EXPECT_EQ(Value(u"FilesCount"), u"0");
  reports->db->Exec("insert into ProtectionStatistics values (1, 4294967295, 3, 4);");
  EXPECT_EQ(Value(u"ThreatsCount"), u"1");
  EXPECT_EQ(Value(u"FilesCount"), u"4294967295");
  EXPECT_EQ(Value(u"MaliciousCount"), u"3");
  EXPECT_EQ(Value(u"URLCount"), u"4");
}

TEST_F(ParamResolverTest, AddsUpTheVulnerabilitiesOfBothScans) {
  EXPECT_EQ(Value(u"VulnerabilitiesCount"), u"0");
  tessel::cScanStatistics scan;
  scan.counters[1] = 5;
  core.tasks.SetStatistics(tessel::profile::kVulnerabilityScan, scan);
  using Item = tessel::cSystemCheckStatistics::Item;
  tessel::cSystemCheckStatistics check;
  check.items = {Item{0, 0, 0, 0, 0, 0, 0, 1}, std::nullopt, Item{1}, Item{0, 0, 0, 0, 0, 0, 0, 9}};
  core.tasks.SetStatistics(tessel::profile::kSystemCheck, check);
  EXPECT_EQ(Value(u"VulnerabilitiesCount"), u"7");

  core.tasks.StartTask(tessel::profile::kVulnerabilityScan);
  const auto running = core.tasks.Profile(tessel::profile::kVulnerabilityScan);
  core.Get<fake::Threats>().SetTaskStatistics(running.m_nRuntimeId, {20});
  EXPECT_EQ(Value(u"VulnerabilitiesCount"), u"22");
}

TEST_F(ParamResolverTest, NamesTheOperatingSystem) {
  const struct {
    windows::OsVersion version;
    bool is64Bit;
    std::int32_t isR2;
    const char16_t* text;
  } cases[] = {
      {{6, 1, 7601, 1}, false, 0, u"Windows 7 6.1.7601 Service Pack 1 Build 7601"},
      {{6, 1, 7601, 1, 0, 0, 3},
       0,
       0,
       u"Windows Server 2008 R2 6.1.7601 Service Pack 1 Build 7601"},
      {{5, 2, 3790}, false, 0, u"Unknown 5.2.3790 Service Pack 0 Build 3790"},
      {{5, 2, 1}, true, 0, u"Windows XP Professional x64 Edition 5.2.1 Service Pack 0 Build 1"},
      {{5, 2, 1, 0, 0, 0x8000, 3}, true, 1, u"Windows Server 2003 R2 5.2.1 Service Pack 0 Build 1"},
      {{5, 2, 1, 0, 0, 0x8000, 3}, true, 0, u"Windows Home Server 5.2.1 Service Pack 0 Build 1"},
      {{5, 2, 1, 0, 0, 0, 2}, true, 0, u"Windows Server 2003 5.2.1 Service Pack 0 Build 1"},
      {{4, 9, 1}, false, 0, u"Windows NT 4.0 4.9.1 Service Pack 0 Build 1"},
      {{10, 1, 1}, false, 0, u"Unknown 10.1.1 Service Pack 0 Build 1"}};
  for (const auto& [version, is64Bit, isR2, text] : cases) {
    fake::Machine other;
    other->version = version;
    other->is64Bit = is64Bit;
    other->Part<fake::SystemMetrics>()[windows::SM_SERVERR2] = isR2;
    EXPECT_EQ(Value(u"OsVersion"), std::u16string(u"Microsoft ") + text);
  }
}

}  // namespace
}  // namespace bl
