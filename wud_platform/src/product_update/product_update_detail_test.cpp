#include "wud_platform/src/product_update/product_update_detail.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/qon/storage.h"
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

}  // namespace
}  // namespace bl::product_update
