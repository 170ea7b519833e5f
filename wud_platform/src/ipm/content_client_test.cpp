#include "content_client.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/testing/content_server.h"
#include "platform/testing/host.h"

namespace bl::ipm {
namespace {

using ::testing::HasSubstr;
using ::testing::Not;

struct FakeParameters final : qon::Object<IRequestParameters> {
  qon::result_t FillRequestParameters(Request& request) override {
    request.machineId = "machine";
    request.localization = "de";
    return result;
  }
  qon::result_t result = qon::sOk;
};

struct Observer final : qon::Object<IUpdateContentTaskObserver> {
  qon::result_t CheckNotStopped() override { return result; }
  qon::result_t result = qon::sOk;
};

class ContentClientTest : public ::testing::Test {
 protected:
  ContentClientTest() { host.Register<IRequestParameters>(parameters); }
  qon::result_t Exchange(Response& response) {
    return ContentClient(qon::objptr_t(host.Locator()))
        .SendRequestAndReceiveResponse({"en", "US"}, *observer, response);
  }

  fake::Host host;
  fake::ContentServer& server = host.Get<fake::ContentServer>();
  const qon::objptr_t<FakeParameters> parameters = qon::MakeObject<FakeParameters>();
  const qon::objptr_t<Observer> observer = qon::MakeObject<Observer>();
};

TEST_F(ContentClientTest, TracesWhatItSendsAndReceives) {
  server.Answer(qon::anyptr_t(Response{.content = {{"news", "https://a/news.zip"}}}));
  Response response;
  ASSERT_EQ(Exchange(response), qon::sOk);
  EXPECT_EQ(response.content.at(0).id, "news");
  const auto requests = server.TakeRequests();
  EXPECT_EQ(requests.at(0).As<Request>()->machineId, "machine");
  EXPECT_EQ(requests.at(0).As<Request>()->protocolVersion, 1u);
  EXPECT_EQ(requests.at(0).As<Request>()->localization, "en");
  EXPECT_EQ(requests.at(0).As<Request>()->rebrandingCode, "US");
  EXPECT_THAT(host.tracer->Text(), HasSubstr("700 bl\t>>> IPM request\n"));
  EXPECT_THAT(host.tracer->Text(), HasSubstr("https://a/news.zip"));
  EXPECT_THAT(host.tracer->Text(), HasSubstr("700 bl\t<<< IPM response\n"));
}

TEST_F(ContentClientTest, WorksWithoutWhatTheTraceNeeds) {
  host.Remove<qon::IStorageSerializer>();
  server.Answer(qon::anyptr_t(Response{.askLater = true}));
  Response response;
  ASSERT_EQ(Exchange(response), qon::sOk);
  EXPECT_TRUE(response.askLater);
  EXPECT_THAT(host.tracer->Text(), HasSubstr("Can not initialize logging for IPM client, err = "));
  EXPECT_THAT(host.tracer->Text(), Not(HasSubstr(">>> ")));
}

TEST_F(ContentClientTest, FailsAsTheStepThatFailed) {
  Response response;
  EXPECT_EQ(Exchange(response), qon::eNotReady);
  EXPECT_THAT(host.tracer->Text(), HasSubstr("<<< IPM request"));
  EXPECT_THAT(host.tracer->Text(), Not(HasSubstr("IPM response")));

  server.TakeRequests();
  observer->result = qon::eCancelled;
  EXPECT_EQ(Exchange(response), qon::eCancelled);
  parameters->result = qon::eAccessDenied;
  EXPECT_EQ(Exchange(response), qon::eAccessDenied);
  EXPECT_TRUE(server.TakeRequests().empty());

  host.Remove<IRequestParameters>();
  EXPECT_THROW(Exchange(response), qon::CheckResultFailedException);
}

}  // namespace
}  // namespace bl::ipm
