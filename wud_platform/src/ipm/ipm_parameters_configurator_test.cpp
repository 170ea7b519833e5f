#include "ipm_parameters_configurator.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "wud_platform/src/bl_lib/testing/test_environment.h"

namespace bl::ipm {
namespace {

using ::testing::HasSubstr;

TEST(IpmParametersConfigurator, KeepsWhatWasSetOrReadFirst) {
  TestEnvironment host;
  host.environment->Set(u"DataFolder", u"C:\\Data");
  const auto parameters = MakeLogic<IpmParametersConfigurator>(host.Environment());
  const auto get = [&](IpmParameter key) {
    qon::variant_t value;
    const result_t result = parameters->GetParameter(key, value);
    EXPECT_EQ(result, value.IsEmpty() ? qon::eNotFound : qon::sOk);
    return value;
  };
  EXPECT_EQ(get(IpmParameter::kPbvFilesDirectory), qon::variant_t(u"C:\\Data\\ipm\\control"));
  EXPECT_THAT(host.tracer->Text(), HasSubstr("Set parameter: key = IpmPbvFilesDirectory value = "));
  host.environment->Set(u"DataFolder", u"D:\\");
  EXPECT_EQ(get(IpmParameter::kPbvFilesDirectory), qon::variant_t(u"C:\\Data\\ipm\\control"));
  EXPECT_THAT(host.tracer->Text(), HasSubstr("800 bl\t[IpmParametersConfigurator]\tGet parameter "
                                             "from cache: key = IpmPbvFilesDirectory"));

  EXPECT_EQ(get(IpmParameter::kTest), qon::variant_t());
  for (const bool value : {true, false}) {
    parameters->SetParameter(IpmParameter::kTest, value);
    EXPECT_EQ(get(IpmParameter::kTest), qon::variant_t(value));
  }
  parameters->SetParameter(IpmParameter(77), u"text");
  EXPECT_EQ(get(IpmParameter(77)), qon::variant_t(u"text"));
}

}  // namespace
}  // namespace bl::ipm
