/*
 * Drives the HTTP client against small servers whose handlers decide what is answered. The fixture
 * holds a fake host, a factory and one client, and its Get makes a blocking request whose body
 * lands in a string. The tests look at the status, the headers and the result codes, also where a
 * request fails, is cancelled or loses its factory. Asynchronous requests report through a
 * callback that sets a promise, so a test waits on its future.
 */
#include "platform/qon/curl_client.h"

#include <gmock/gmock.h>

#include <future>

#include "platform/testing/host.h"
#include "platform/testing/http_server.h"
#include "platform/testing/network.h"
#include "qon/exception.h"
#include "qon/memory_stream.h"
#include "qon/utf.h"

namespace qon {
namespace {

using fake::HttpServer;

// A promise takes one value: a second report would throw, so each request needs a callback of its
// own.
struct Callback final : Object<IHttpRequestCallback> {
  result_t OnComplete(IHttpRequest*, const HttpResponse& response) override {
    return ended.set_value(response.status), sOk;
  }
  result_t OnError(IHttpRequest*, result_t result) override { return ended.set_value(result), sOk; }
  std::promise<result_t> ended;
};

// Gives the right password when it is asked for the second time, and nothing after that.
struct Product final : Object<IAsyncProxyCredentialsProvider> {
  // The size is read after the push: the first call finds 1 and gives the wrong password, the
  // second finds 2 and gives the right one, the third ends with eCancelled. The reply comes inside
  // the call, and no canceler is handed out.
  result_t RequestProxyCredentialsAsync(std::uint32_t, const Proxy& request,
                                        IProxyCredentialsCallback* callback,
                                        IProxyRequestCanceler**) override {
    refused.push_back(request.credentials.password);
    Proxy proxy = request;
    proxy.credentials = {u"user", refused.size() < 2 ? u"wrong" : u"right"};
    return refused.size() <= 2 ? callback->Success(proxy) : callback->Error(eCancelled);
  }
  std::vector<std::u16string> refused;
};

// Members are destroyed from the last to the first. The host therefore stands before the factory,
// which uses its locator, and the answer before the stream made over it.
struct CurlClientThreads : testing::Test {
  CurlClientThreads() {
    factory->CreateClient(IHttpClient::iid, client.Ref());
    CreateMemoryStream(answer, answerStream.Ref());
  }
  result_t Get(const std::u16string& url, const HttpRequestParams& params = {}) {
    return client->Request(url, params, HttpMethod::kGet, nullptr, answerStream.Get(), response);
  }

  fake::Host host;
  objptr_t<IHttpClientFactory> factory = CreateHttpClientFactory(host.Locator());
  objptr_t<IHttpClient> client;
  HttpResponse response;
  std::string answer;
  objptr_t<IStream> answerStream;
};

TEST_F(CurlClientThreads, CarriesWhatIsSentAndWhatIsAnswered) {
  HttpServer server([](const HttpServer::Request& request) {
    return HttpServer::Answer(201,
                              request.method + " " + request.target + " " +
                                  request.headers.at("x-mark") + " " + request.body,
                              "X-Answer:  yes\r\n");
  });
  std::string body = "upload";
  objptr_t<IStream> stream;
  CreateMemoryStream(body, stream.Ref());
  ASSERT_EQ(client->Request(FromUtf8(server.Url("/a?b")), {.headers = {{"X-Mark", "7"}}},
                            HttpMethod::kUpload, stream.Get(), answerStream.Get(), response),
            sOk);
  EXPECT_EQ(answer, "POST /a?b 7 upload");
  EXPECT_EQ(response.status, 201);
  EXPECT_EQ(response.headers.at(0).value, "yes");
}

TEST_F(CurlClientThreads, FailsWhereThereIsNoAnswer) {
  HttpServer silent([](const HttpServer::Request&) { return ""; });
  // There is no Content-Length, so the body would end only with the connection, and the timeout
  // has to end the request.
  HttpServer endless([](const HttpServer::Request&) { return "HTTP/1.1 200 OK\r\n\r\nand then"; });
  const HttpRequestParams hurry{.connectTimeout = 20, .answerTimeout = 20};
  EXPECT_EQ(Get(FromUtf8(silent.Url()), hurry), eTimeout);
  EXPECT_EQ(Get(FromUtf8(endless.Url()), hurry), eTimeout);
  EXPECT_EQ(Get(u"http://127.0.0.1:1/"), eNotFound);
  EXPECT_EQ(Get(u"file:///etc/passwd"), eNotFound);
  EXPECT_EQ(Get(u"no address"), eInvalidArgument);
}

TEST_F(CurlClientThreads, EndsRequestsThatAreCancelledOrLeftBehind) {
  // These stand before the server, whose handler refers to them, so that they outlive it. There is
  // room for two arrivals.
  std::promise<void> arrived[2];
  std::atomic<int> count = 0;
  HttpServer silent([&](const HttpServer::Request&) {
    arrived[count++].set_value();
    return "";
  });
  const auto first = MakeObject<Callback>(), second = MakeObject<Callback>();
  objptr_t<IHttpRequest> request, other;
  client->RequestAsync(FromUtf8(silent.Url()), {}, HttpMethod::kGet, nullptr, nullptr, first.Get(),
                       request.Ref());
  // Waiting until the server has the request makes sure that Cancel meets one under way.
  arrived[0].get_future().wait();
  request->Cancel();
  request->Wait();
  EXPECT_EQ(first->ended.get_future().get(), eCancelled);
  client->RequestAsync(FromUtf8(silent.Url()), {}, HttpMethod::kGet, nullptr, nullptr, second.Get(),
                       other.Ref());
  arrived[1].get_future().wait();
  // The client is still held here: letting the factory go is enough to end the request.
  factory = nullptr;
  EXPECT_EQ(second->ended.get_future().get(), eCancelled);
}

TEST_F(CurlClientThreads, AsksTheProductForThePasswordOfAProxy) {
  HttpServer proxy(HttpServer::Proxy("user", "right", [](const HttpServer::Request& request) {
    return HttpServer::Answer(200, request.target);
  }));
  const auto product = MakeObject<Product>();
  host.Register<IAsyncProxyCredentialsProvider>(product);
  // The client has to get past the first proxy, on port 1, to reach the one that answers.
  host.Get<fake::ProxyDetector>().SetSystemProxies(
      {{.address = u"127.0.0.1", .port = 1}, {.address = u"127.0.0.1", .port = proxy.Port()}});
  EXPECT_EQ(Get(u"http://far.example/list"), sOk);
  EXPECT_EQ(answer, "http://far.example/list");
  EXPECT_EQ(host.Get<fake::ProxyDetector>().LastTarget(), u"far.example:80");
  EXPECT_THAT(product->refused, testing::ElementsAre(u"", u"wrong"));
  // The product is asked for the third time here and refuses, which becomes the result of the
  // request.
  EXPECT_EQ(Get(u"http://far.example/list"), eCancelled);
  EXPECT_EQ(Get(u"https://far.example/list"), eCancelled);
}

}  // namespace
}  // namespace qon
