#include "additional_data_filter_service.h"

#include <gtest/gtest.h>

#include "wud_platform/src/bl_lib/testing/test_environment.h"

namespace bl {
namespace {

TEST(AdditionalDataFilterService, LetsPassWhatFitsTheProduct) {
  TestEnvironment host;
  host.environment->Set(u"ProductType", u"wef");
  const auto states = qon::MakeObject<qon::Object<IProductStatesReader>>();
  const auto service = MakeLogic<AdditionalDataFilterService>(host.Environment(), states);
  EXPECT_EQ(service->Match({}), qon::sOk);
  EXPECT_EQ(service->Match({{u"ProductType", u"wef"}, {u"Unknown", u"1"}}), qon::sOk);
  EXPECT_EQ(service->Match({{u"ProductType", u"wef"}, {u"ProductType", u"!wef"}}), qon::sFalse);
  EXPECT_EQ(service->Match({{u"ProductType", u""}}), qon::sFalse);
}

}  // namespace
}  // namespace bl
