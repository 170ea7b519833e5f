#include "wud_platform/src/product_update/product_update_detail.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/qon/storage.h"
#include "platform/testing/machine.h"
#include "wud_platform/bl/interfaces/agreements.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl::product_update {
namespace {

using namespace testing;

TEST(TraceAsXml, WritesTheRecordOrWhatWentWrong) {
  TestCore core;
  AgreementInfo record{u"en-US", u"C:\\eula.txt", u""};
  TraceAsXml(record);
  EXPECT_THAT(core.tracer->Text(),
              ContainsRegex("700 blCore\tProductUpdate<(.|\n)*<locale>en-US</locale>"));
  core.tracer->Clear();
  core.Remove<qon::IStorageSerializer>();
  TraceAsXml(record);
  EXPECT_THAT(core.tracer->Text(),
              AllOf(ContainsRegex("300 blCore\tproduct_update_detail:64\\(.* = 0x80000001"),
                    Not(HasSubstr("ProductUpdate"))));
}

TEST(ProductUpdateDetail, ReadsIdsAndVersions) {
  const auto parse = [](std::u16string_view text) -> std::string {
    try {
      return std::to_string(ParseGuidText(text)[1]);
    } catch (const std::runtime_error& e) {
      return e.what();
    }
  };
  EXPECT_EQ(parse(u"{00010203-0405-0607-0809-0A0B0C0D0E0F}"), "1");
  EXPECT_EQ(parse(u"000102030405060708090a0b0c0d0e0f7"), "1");
  EXPECT_EQ(parse(u"00\x0130\x0131"
                  u"0102030405060708090a0b0c0d0e0f"),
            "1");
  EXPECT_EQ(parse(u"0001"), "Invalid GUID. Not enough hexes");
  EXPECT_EQ(parse(u"000102030405060708090a0b0c0d0e0f00"), "Invalid GUID. Too much hexes");

  const struct {
    const char16_t *first, *second;
    bool isLower;
  } cases[] = {{u"1.2.3.4", u"1.2.3.10", true},
               {u"2.0.0.0", u"1.65535.65535.65535", false},
               {u"1.2", u"1.2.0.0", false},
               {u"1.65536", u"1.1", true}};
  for (const auto& c : cases) EXPECT_EQ(IsVersionLower(c.first, c.second), c.isLower);

  for (const auto name : {u"de-DE", u"ja"}) EXPECT_TRUE(IsLanguageDeRuJa(name));
  for (const auto name : {u"DE-de", u"en-US", u"deu"}) EXPECT_FALSE(IsLanguageDeRuJa(name));
}

TEST(ProductUpdateDetail, ReadsTheProductsVariables) {
  TestCore core;
  const auto delay = [&](const char16_t* value) {
    core.environment->Set(u"ProductUpdateStartDelay", value);
    return GetProductUpdateStartDelay(core.Locator());
  };
  EXPECT_EQ(GetProductUpdateStartDelay(core.Locator()), 15u);
  EXPECT_EQ(delay(u"0"), 1u);
  EXPECT_EQ(delay(u"soon"), 1u);
  EXPECT_EQ(delay(u"30"), 30u);
  fake::Machine machine;
  for (const auto now : {u"1", u"0"}) {
    core.environment->Set(u"ProductUpdateTest", now);
    EXPECT_TRUE(IsProductUpdateTest(core.Locator())) << "for as long as the process runs";
  }
  core.environment->Set(u"PCID", u"000102030405060708090A0B0C0D0E0F");
  EXPECT_EQ(GetPcidHash(core.Locator()), 0u);
}

}  // namespace
}  // namespace bl::product_update
