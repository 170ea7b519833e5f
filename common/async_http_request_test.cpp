#include "common/async_http_request.h"

#include <gmock/gmock.h>

#include "platform/testing/clock.h"
#include "platform/testing/host.h"
#include "platform/testing/machine.h"
#include "platform/testing/network.h"
#include "qon/exception.h"
#include "qon/memory_stream.h"

namespace bl {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;
constexpr std::uint32_t kUnknown = 0xFFFFFFFF;

// A transfer that does what the test says.
struct Transfer final : qon::Object<qon::IHttpRequest, qon::IHttpRequestProgress> {
  result_t Cancel() override {
    if (isCancelled) return qon::sFalse;
    isCancelled = true;
    return callback ? callback->OnError(this, qon::eCancelled) : qon::sOk;
  }
  result_t GetProgress(qon::HttpProgress& upload, qon::HttpProgress&) override {
    return upload = progress, qon::sOk;
  }
  void Complete(std::uint16_t status) { callback->OnComplete(this, {.status = status}); }

  qon::objptr_t<qon::IHttpRequestCallback> callback;
  qon::HttpProgress progress;
  bool isCancelled = false;
};

struct Client final : qon::Object<qon::IHttpClient, qon::IHttpClientFactory> {
  result_t CreateClient(qon::InterfaceId kind, qon::IHttpClient** client) override {
    return QueryInterface(kind, reinterpret_cast<void**>(client));
  }
  result_t RequestAsync(const std::u16string&, const qon::HttpRequestParams&,
                        qon::HttpMethod method, qon::IStream*, qon::IStream*,
                        qon::IHttpRequestCallback* callback, qon::IHttpRequest** request) override {
    EXPECT_EQ(method, qon::HttpMethod::kUpload);
    if (result != qon::sOk) return result;
    transfer = qon::MakeObject<Transfer>();
    transfer->callback = callback;
    if (status != 0) transfer->Complete(status);
    *request = qon::objptr_t<qon::IHttpRequest>(transfer).Detach();
    return qon::sOk;
  }
  result_t result = qon::sOk;
  std::uint16_t status = 0;  // of an answer that comes at once
  qon::objptr_t<Transfer> transfer;
};

class AsyncHttpRequestTest : public ::testing::Test {
 protected:
  AsyncHttpRequestTest() { host.Register<qon::IHttpClientFactory>(client); }
  ~AsyncHttpRequestTest() {
    if (client->transfer) client->transfer->callback = nullptr;
  }

  void Start() {
    if (!request) request.emplace(host.Locator());
    request->Start(
        u"http://dumps.example/", nullptr, [this](result_t result) { ends.push_back(result); },
        [this](std::uint64_t, std::uint64_t, std::uint32_t timeLeft) {
          timesLeft.push_back(timeLeft);
        });
  }
  // What the user is told a second later.
  std::uint32_t Progress(std::uint64_t done, std::uint64_t total) {
    client->transfer->progress = {total, done};
    clock.Advance(1'000);
    return timesLeft.back();
  }
  std::vector<result_t> Ends() {
    clock.Advance(5'000);
    return std::exchange(ends, {});
  }
  std::string Failure() {
    try {
      Start();
    } catch (const qon::ResultCodeException& e) {
      return qon::ToUtf8(e.Message());
    }
    return "";
  }

  fake::StoppedClock clock;
  fake::Machine machine;
  fake::Host host;
  const qon::objptr_t<Client> client = qon::MakeObject<Client>();
  std::vector<result_t> ends;
  std::vector<std::uint32_t> timesLeft;
  std::optional<AsyncHttpRequestHolder> request;
};

TEST_F(AsyncHttpRequestTest, TellsTheResultOnce) {
  const struct {
    std::uint16_t status;
    result_t result;
  } cases[] = {
      {200, qon::sOk}, {299, qon::sOk}, {300, qon::eUnspecified}, {500, qon::eUnspecified}};
  for (const auto& c : cases) {
    client->status = 0;
    Start();
    client->transfer->Complete(c.status);
    EXPECT_THAT(ends, IsEmpty());
    EXPECT_THAT(Ends(), ElementsAre(c.result)) << c.status;
    // The answer may be there before the request has begun.
    client->status = c.status;
    Start();
    EXPECT_THAT(Ends(), ElementsAre(c.result)) << c.status;
  }
  EXPECT_THAT(timesLeft, IsEmpty());
  EXPECT_EQ(host.Get<fake::NetworkStateEvents>().CountSinks(), 0u);
}

TEST_F(AsyncHttpRequestTest, EstimatesTheTimeFromTheLastFiveMinutes) {
  Start();
  EXPECT_EQ(Progress(0, 0), kUnknown);
  EXPECT_EQ(Progress(0, 1'000), kUnknown);
  EXPECT_EQ(Progress(300, 1'000), 7'000u);  // 300 in 3 s
  EXPECT_EQ(Progress(400, 1'000), 6'000u);
  EXPECT_EQ(Progress(100, ~0ull >> 20), kUnknown);  // more than can be told
  for (int second = 6; second <= 300; ++second) Progress(500, 1'000);
  EXPECT_EQ(timesLeft.back(), 300'000u);
  EXPECT_EQ(Progress(600, 1'000), 200'000u);  // the first samples go
  Progress(600, 1'000);
  EXPECT_EQ(Progress(600, 1'000), 400'000u);
}

TEST_F(AsyncHttpRequestTest, ACancelledRequestEndsAtOnceAndForGood) {
  Start();
  const auto cancelled = client->transfer;
  request->Cancel();
  EXPECT_THAT(ends, ElementsAre(qon::eCancelled));
  cancelled->callback->OnError(cancelled.Get(), qon::eTimeout);
  EXPECT_THAT(Ends(), ElementsAre(qon::eCancelled));

  // However late the client tells of their end, cancelled requests end no other.
  std::vector<qon::objptr_t<Transfer>> late;
  for (int i = 0; i < 2; ++i) {
    Start();
    late.push_back(client->transfer);
    client->transfer->isCancelled = true;
    request->Cancel();
  }
  Start();
  for (const auto& transfer : late) transfer->callback->OnError(transfer.Get(), qon::eTimeout);
  client->transfer->Complete(200);
  EXPECT_THAT(Ends(), ElementsAre(qon::eCancelled, qon::eCancelled, qon::sOk));

  Start();
  request.reset();
  EXPECT_TRUE(client->transfer->isCancelled);
  EXPECT_THAT(Ends(), IsEmpty());
  EXPECT_EQ(host.Get<fake::NetworkStateEvents>().CountSinks(), 0u);
}

TEST_F(AsyncHttpRequestTest, GivesUpWithoutTheInternet) {
  const auto tellState = [this](std::uint32_t state) {
    host.Get<fake::NetworkStateEvents>().Fire(&qon::INetworkStateEvents::OnNetworkStateChanged,
                                              state);
  };
  Start();
  tellState(3);
  EXPECT_FALSE(client->transfer->isCancelled);
  tellState(1);
  EXPECT_TRUE(client->transfer->isCancelled);
  EXPECT_THAT(Ends(), ElementsAre(qon::eUnspecified));

  host.Get<fake::NetworkInformation>().state = 1;
  EXPECT_EQ(Failure(), "Can not complete http request: no internet connection");
  EXPECT_TRUE(client->transfer->isCancelled);
  EXPECT_THAT(Ends(), IsEmpty());
  // Old versions of Windows do not know whether there is a connection.
  request.reset();
  fake::Machine old;
  old->version.major = 5;
  Start();
  EXPECT_EQ(host.Get<fake::NetworkStateEvents>().CountSinks(), 0u);
}

TEST_F(AsyncHttpRequestTest, SaysWhyItCannotStart) {
  Start();
  client->transfer->Complete(200);
  Ends();
  client->result = qon::eInvalidArgument;
  EXPECT_EQ(Failure(), "Failed to make async http request to http://dumps.example/");
  EXPECT_THAT(Ends(), IsEmpty());
  request.reset();
  host.Remove<qon::IHttpClientFactory>();
  EXPECT_EQ(Failure(), "Failed to get http client");
}

}  // namespace
}  // namespace bl
