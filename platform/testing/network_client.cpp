/*
 * Fetches pages with libcurl, each request on its own thread. The factory makes clients, and a
 * client turns a GET into a Download, which starts at once, writes the body to the caller's stream
 * as it arrives and ends with either OnComplete or OnError. Whether an HTTPS server is accepted is
 * up to the certificate callback set on the client before the request; without one it is refused.
 */
#include "platform/testing/network_client.h"

#include <curl/curl.h>
#include <openssl/ssl.h>

#include <atomic>
#include <memory>
#include <mutex>
#include <thread>

#include "platform/windows/release_with.h"
#include "qon/utf.h"

namespace fake {
namespace {

using qon::result_t;

using windows::ReleaseWith;

struct Order {
  std::u16string url;
  qon::HttpRequestParams params;
  qon::objptr_t<qon::IStream> body;
  qon::objptr_t<qon::IHttpRequestCallback> callback;
  qon::objptr_t<qon::ICertificateCallback> certificates;
};

// Runs on a thread of its own, for which the last owner waits.
class Download final : public qon::Object<qon::IHttpRequest> {
 public:
  explicit Download(Order order) : m_order(std::move(order)), m_thread([this] { Run(); }) {}
  // Stops and joins the thread before the members it uses go away; destroying a std::thread that
  // is still joinable would end the process.
  ~Download() override {
    Cancel();
    Wait();
  }

  // The lock keeps two waiting threads from joining at once, and later calls find nothing to join.
  // The request's own callbacks must not call this, as they run on the thread to be joined.
  result_t Wait() override {
    std::scoped_lock lock(m_waiting);
    if (m_thread.joinable()) m_thread.join();
    return qon::sOk;
  }
  result_t Cancel() override {
    // Set before the wakeup, so that the loop sees it as soon as the poll returns. Without the
    // wakeup a cancel could take up to a second to be noticed.
    m_isCancelled = true;
    curl_multi_wakeup(m_transfers.get());
    return qon::sOk;
  }

 private:
  void Run() {
    SetUp();
    const CURLcode code = Transfer();
    qon::HttpResponse response;
    long status = 0;
    curl_easy_getinfo(m_curl.get(), CURLINFO_RESPONSE_CODE, &status);
    response.status = static_cast<std::uint16_t>(status);
    // An answer such as 404 is a completed request too; the caller has to look at the status.
    if (code == CURLE_OK) {
      m_order.callback->OnComplete(this, response);
    } else {
      m_order.callback->OnError(this, ResultOf(code));
    }
  }

  void SetUp() {
    // A request that starts with HTTPS may be redirected to HTTPS only, one that starts with HTTP
    // to both.
    const bool isSecure = m_order.url.starts_with(u"https:");
    const std::string url = qon::ToUtf8(m_order.url);
    // curl_easy_setopt is variadic and converts nothing, so numbers have to arrive as long and
    // pointers in their exact type. libcurl copies the strings, so url may end with this method.
    const auto set = [curl = m_curl.get()](CURLoption option, auto value) {
      curl_easy_setopt(curl, option, value);
    };
    set(CURLOPT_URL, url.c_str());
    set(CURLOPT_PROXY, "");
    set(CURLOPT_NOSIGNAL, 1L);
    set(CURLOPT_PROTOCOLS_STR, "http,https");
    set(CURLOPT_REDIR_PROTOCOLS_STR, isSecure ? "https" : "http,https");
    set(CURLOPT_FOLLOWLOCATION, 1L);
    set(CURLOPT_MAXREDIRS, static_cast<long>(m_order.params.value3));
    set(CURLOPT_WRITEFUNCTION, &Download::Write);
    set(CURLOPT_WRITEDATA, this);
    set(CURLOPT_CAINFO, static_cast<const char*>(nullptr));
    set(CURLOPT_CAPATH, static_cast<const char*>(nullptr));
    set(CURLOPT_SSL_CTX_FUNCTION, &Download::SetUpTls);
    set(CURLOPT_SSL_CTX_DATA, this);
  }

  // Uses the multi interface even for one transfer, because its poll can be woken from another
  // thread.
  CURLcode Transfer() {
    curl_multi_add_handle(m_transfers.get(), m_curl.get());
    int running = 1;
    while (running && !m_isCancelled) {
      curl_multi_perform(m_transfers.get(), &running);
      if (running) curl_multi_poll(m_transfers.get(), nullptr, 0, 1000, nullptr);
    }
    int left = 0;
    const CURLMsg* const message = curl_multi_info_read(m_transfers.get(), &left);
    // No message means that the loop was left before the transfer ended.
    const CURLcode code = message ? message->data.result : CURLE_ABORTED_BY_CALLBACK;
    // The handle must leave the multi handle before either is cleaned up.
    curl_multi_remove_handle(m_transfers.get(), m_curl.get());
    return code;
  }

  result_t ResultOf(CURLcode code) const {
    // Comes first, so a cancelled request reports eCancelled whatever libcurl says.
    if (m_isCancelled) return qon::eCancelled;
    if (code == CURLE_WRITE_ERROR) return m_writeResult;
    return code == CURLE_PEER_FAILED_VERIFICATION ? qon::eAccessDenied : qon::eNotFound;
  }

  static std::size_t Write(char* data, std::size_t size, std::size_t count, void* self) {
    auto& request = *static_cast<Download*>(self);
    const auto bytes = static_cast<std::uint32_t>(size * count);
    request.m_writeResult = request.m_order.body->Write(data, bytes, nullptr);
    // Taking fewer bytes than offered makes libcurl stop with CURLE_WRITE_ERROR; ResultOf then
    // returns the stream's own result.
    return request.m_writeResult == qon::sOk ? bytes : 0;
  }

  static CURLcode SetUpTls(CURL*, void* context, void* self) {
    // Replaces OpenSSL's whole check of the chain, so IsTrusted alone decides on it.
    SSL_CTX_set_cert_verify_callback(static_cast<SSL_CTX*>(context), &Download::IsTrusted, self);
    return CURLE_OK;
  }

  static int IsTrusted(X509_STORE_CTX* context, void* self) {
    auto& request = *static_cast<Download*>(self);
    qon::ICertificateCallback::Chain chain;
    // Still belongs to the context and must not be freed here.
    STACK_OF(X509)* const sent = X509_STORE_CTX_get0_untrusted(context);
    for (int i = 0; i < sk_X509_num(sent); ++i) {
      // With null i2d_X509 only tells the length. The second call writes the bytes and moves the
      // pointer it gets, hence the separate end.
      std::vector<std::uint8_t> bytes(i2d_X509(sk_X509_value(sent, i), nullptr));
      unsigned char* end = bytes.data();
      i2d_X509(sk_X509_value(sent, i), &end);
      chain.push_back(std::move(bytes));
    }
    // After a redirect it is another server.
    const char* url = nullptr;
    curl_easy_getinfo(request.m_curl.get(), CURLINFO_EFFECTIVE_URL, &url);
    // Stays false without a callback or an address, which refuses the server.
    bool trusted = false;
    if (request.m_order.certificates && url) {
      request.m_order.certificates->OnCheckCertificate(qon::FromUtf8(url), chain, trusted);
    }
    X509_STORE_CTX_set_error(context, trusted ? X509_V_OK : X509_V_ERR_APPLICATION_VERIFICATION);
    return trusted;
  }

  const Order m_order;
  const std::unique_ptr<CURL, ReleaseWith<&curl_easy_cleanup>> m_curl{curl_easy_init()};
  const std::unique_ptr<CURLM, ReleaseWith<&curl_multi_cleanup>> m_transfers{curl_multi_init()};
  std::atomic<bool> m_isCancelled{false};
  // Written and read on the request's thread only, so it needs no lock.
  result_t m_writeResult = qon::sOk;
  std::mutex m_waiting;
  // Must stay the last member: the thread starts while the constructor initializes it and uses the
  // others right away.
  std::thread m_thread;
};

class Client final : public qon::Object<qon::IHttpClient, qon::ICertificateCallbackRegistrar> {
 public:
  result_t SetCallback(qon::ICertificateCallback* callback) override {
    // Counts for requests made from now on; those already running keep the callback they started
    // with.
    m_certificates = callback;
    return qon::sOk;
  }
  result_t RequestAsync(const std::u16string& url, const qon::HttpRequestParams& params,
                        qon::HttpMethod method, qon::IStream*, qon::IStream* responseBody,
                        qon::IHttpRequestCallback* callback, qon::IHttpRequest** request) override {
    if (method != qon::HttpMethod::kGet) return qon::eNotImplemented;
    *request = qon::MakeObject<Download>(Order{url, params, responseBody, callback, m_certificates})
                   .Detach();
    return qon::sOk;
  }

 private:
  // Held only while a request runs: it is often its owner.
  qon::ICertificateCallback* m_certificates = nullptr;
};

struct Factory final : qon::Object<qon::IDefaultHttpClientFactory> {
  // Done here so that libcurl is set up before any client can start a thread.
  Factory() { curl_global_init(CURL_GLOBAL_DEFAULT); }
  result_t CreateClient(qon::IHttpClient** client) override {
    *client = qon::MakeObject<Client>().Detach();
    return qon::sOk;
  }
};

}  // namespace

qon::objptr_t<qon::IDefaultHttpClientFactory> CreateNetworkClientFactory() {
  return qon::MakeObject<Factory>();
}

}  // namespace fake
