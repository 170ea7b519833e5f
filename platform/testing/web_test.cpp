#include "platform/testing/web.h"

#include <gmock/gmock.h>

#include "platform/testing/host.h"
#include "qon/exception.h"
#include "qon/memory_stream.h"

namespace fake {
namespace {

using qon::objptr_t;
using testing::ElementsAre;

struct Callback final : qon::Object<qon::IHttpRequestCallback> {
  qon::result_t OnComplete(qon::IHttpRequest*, const qon::HttpResponse& response) override {
    return calls.push_back(response.status), qon::sOk;
  }
  qon::result_t OnError(qon::IHttpRequest*, qon::result_t result) override {
    return calls.push_back(result), qon::sOk;
  }
  std::vector<std::int64_t> calls;
};

struct Distrust final : qon::Object<qon::ICertificateCallback> {
  qon::result_t OnCheckCertificate(const std::u16string&, const Chain& seen, bool&) override {
    return chain = seen, qon::sOk;
  }
  Chain chain;
};

struct WebThreads : testing::Test {
  WebThreads() {
    qon::GetInterface<qon::IDefaultHttpClientFactory>(host.Locator())->CreateClient(client.Ref());
    qon::CreateMemoryStream(body, stream.Ref());
  }
  objptr_t<qon::IHttpRequest> Get(const std::u16string& url) {
    objptr_t<qon::IHttpRequest> request;
    client->RequestAsync(url, {}, qon::HttpMethod::kGet, nullptr, stream.Get(), callback.Get(),
                         request.Ref());
    return request;
  }

  Host host;
  Web& web = host.Get<Web>();
  objptr_t<qon::IHttpClient> client;
  std::string body;
  objptr_t<qon::IStream> stream;
  objptr_t<Callback> callback = qon::MakeObject<Callback>();
};

TEST_F(WebThreads, AnswersEachRequestOnce) {
  web.Put(u"http://a/page", {.body = "content"});
  web.Put(u"http://a/gone", {.status = 404});
  for (const auto url : {u"http://a/page", u"http://a/gone", u"http://elsewhere/"}) {
    Get(url)->Wait();
  }
  EXPECT_THAT(callback->calls, ElementsAre(200, 404, qon::eNotFound));
  EXPECT_EQ(body, "content");
}

TEST_F(WebThreads, ACancelledRequestEndsInTheMiddle) {
  web.Put(u"http://a/page", {.body = "content", .isHeld = true});
  const auto request = Get(u"http://a/page");
  request->Cancel();
  request->Wait();
  EXPECT_THAT(callback->calls, ElementsAre(qon::eCancelled));
  EXPECT_EQ(body, "con");
}

TEST_F(WebThreads, ServersNeedTheTrustOfWhoeverChecksThem) {
  web.Put(u"https://a/", {.certificates = {{1}, {2}}});
  const auto distrust = qon::MakeObject<Distrust>();
  objptr_t<qon::ICertificateCallbackRegistrar> registrar;
  client->QueryInterface(registrar->iid, registrar.RefVoid());
  registrar->SetCallback(distrust.Get());
  Get(u"https://a/")->Wait();
  EXPECT_THAT(callback->calls, ElementsAre(qon::eAccessDenied));
  EXPECT_EQ(distrust->chain.size(), 2u);
}

}  // namespace
}  // namespace fake
