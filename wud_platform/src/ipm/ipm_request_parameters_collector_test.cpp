#include "ipm_request_parameters_collector.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/testing/machine.h"
#include "platform/testing/morvath_fan.h"
#include "wud_platform/bl/interfaces/custom_build_info.h"
#include "wud_platform/src/bl_lib/testing/test_environment.h"

namespace bl::ipm {
namespace {

using ::testing::HasSubstr;

struct FakeMachineId final : qon::Object<IMachineIdService> {
  result_t GetMachineId(std::u16string& id, bool) override { return id = u"M-1", qon::sFalse; }
};
struct FakeBuild final : qon::Object<ICustomBuildInfo> {
  result_t GetApplicationId(std::uint32_t& id) override { return id = 1777, qon::sOk; }
};
struct FakePortal final : qon::Object<IQpxStatus> {
  result_t GetStatus(std::uint32_t& out) override { return out = status, qon::sOk; }
  std::uint32_t status = 1;
};

class RequestParameters : public ::testing::Test {
 protected:
  RequestParameters() {
    host.Register<ICustomBuildInfo>(qon::MakeObject<FakeBuild>());
    host.Register<IQpxStatus>(portal);
    host.environment->Set(u"ProductVersion", u"21.3.10.394");
    host.environment->Set(u"WodkID", u"5");
    host.environment->Set(u"Localization", u"pt-BR-bank");
    machine->version = {.major = 6, .minor = 1, .build = 7601};
    machine->is64Bit = true;
  }
  qon::objptr_t<IPMRequestParametersCollector> Make() {
    return MakeLogic<IPMRequestParametersCollector>(host.Environment(),
                                                    qon::MakeObject<FakeMachineId>(), nullptr);
  }
  Request Fill(IRequestParameters& parameters) {
    Request request;
    EXPECT_EQ(parameters.FillRequestParameters(request), qon::sOk);
    return request;
  }
  bool IsChanged(IRequestParameters& parameters, bool store) {
    bool changed = false;
    EXPECT_EQ(parameters.CheckRequestParametersChanged(changed, store), qon::sOk);
    return changed;
  }

  fake::Machine machine;
  TestEnvironment host;
  const qon::objptr_t<FakePortal> portal = qon::MakeObject<FakePortal>();
};

TEST_F(RequestParameters, SayWhatTheProductAndTheMachineAre) {
  host.Get<fake::MorvathFan>().isFan = true;
  EXPECT_EQ(Fill(*Make()), (Request{.applicationInfo = {1777, {21, 3, 10, 394}},
                                    .wodkId = 5,
                                    .machineId = "M-1",
                                    .rebrandingCode = "bank",
                                    .localization = "pt-BR",
                                    .qpxStatus = 2,
                                    .osPlatform = 1,
                                    .osVersion = {6, 1, 7601, 0},
                                    .osBits = 64,
                                    .morvathFan = 1,
                                    .protocolVersion = 2}));
}

TEST_F(RequestParameters, ReadVersionsOfAnyLength) {
  const std::pair<const char16_t*, ApplicationVersion> cases[] = {
      {u"21.3", {21, 3, 0, 0}}, {u"", {16, 0, 1, 596}}, {u"1.2.3.4.5", {1, 2, 3, 4}}};
  for (const auto& [text, expected] : cases) {
    host.environment->Set(u"ProductVersion", text);
    EXPECT_EQ(Fill(*Make()).applicationInfo.version, expected);
  }
}

TEST_F(RequestParameters, ComeWithoutWhatCannotBeHad) {
  host.Remove<ICustomBuildInfo>();
  host.Remove<product::IMorvathFanSettings>();
  host.environment->Set(u"WodkID", u"none");
  portal->status = 7;
  const Request request = Fill(*Make());
  EXPECT_EQ(request.applicationInfo.id, 0u);
  EXPECT_EQ(request.wodkId, 0u);
  EXPECT_EQ(request.qpxStatus, 0u);
  EXPECT_EQ(request.morvathFan, 2u);
  for (const char* name : {"ApplicationID", "WODKID", "MorvathFanStatus"}) {
    EXPECT_THAT(host.tracer->Text(),
                HasSubstr("Failed to initialize \"" + std::string(name) + "\", err = 0x8"));
  }
  host.Remove<IQpxStatus>();
  Request refused;
  EXPECT_LT(Make()->FillRequestParameters(refused), 0);
}

TEST_F(RequestParameters, AreComparedWithTheLastRequest) {
  const auto parameters = Make();
  EXPECT_FALSE(IsChanged(*parameters, true));
  EXPECT_THAT(host.tracer->Text(), HasSubstr("This is first request"));
  Fill(*parameters);
  EXPECT_FALSE(IsChanged(*parameters, true));
  portal->status = 2;
  EXPECT_TRUE(IsChanged(*parameters, false));
  EXPECT_EQ(Fill(*parameters).qpxStatus, 2u);
  EXPECT_TRUE(IsChanged(*parameters, true));
  EXPECT_FALSE(IsChanged(*parameters, true));
  EXPECT_EQ(Fill(*parameters).qpxStatus, 3u);
}

}  // namespace
}  // namespace bl::ipm
