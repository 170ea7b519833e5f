/*
 * Sends HTTP requests through libcurl, either on the caller's thread or on a pool of workers. A
 * client packs the arguments into an order, and a transfer carries it out in one or more
 * exchanges: one for each proxy it tries, and another whenever new proxy credentials are offered.
 * An exchange owns one curl easy handle, whose callbacks move bytes between curl and the caller's
 * streams. Asynchronous transfers are listed while they run, so that the end of the factory can
 * cancel them and then stop the workers.
 */
#include "platform/qon/curl_client.h"

#include <curl/curl.h>
#include <openssl/ssl.h>

#include <algorithm>
#include <atomic>
#include <mutex>
#include <set>
#include <stdexcept>

#include "platform/qon/http_request.h"
#include "platform/qon/thread_pool.h"
#include "platform/windows/release_with.h"
#include "qon/exception.h"
#include "qon/proxy_question.h"
#include "qon/query_interface_cast.h"
#include "qon/utf.h"

namespace qon {
namespace {

constexpr std::uint32_t kConnectTimeout = 30'000;
constexpr long kSilenceTimeout = 60;  // seconds
constexpr std::uint32_t kResolveTimeout = 30'000;
constexpr std::uint32_t kWorkers = 128;
constexpr long kProxyAuthenticationRequired = 407;

// Perform goes on to the next proxy only for eNotFound. A refused connection therefore moves on,
// but a timeout becomes eTimeout and ends the search. The HTTP status plays no part: an answer of
// 404 is still sOk.
result_t ToResult(CURLcode code) {
  switch (code) {
    case CURLE_OK:
      return sOk;
    case CURLE_COULDNT_RESOLVE_PROXY:
    case CURLE_COULDNT_RESOLVE_HOST:
    case CURLE_COULDNT_CONNECT:
    case CURLE_UNSUPPORTED_PROTOCOL:
      return eNotFound;
    case CURLE_OPERATION_TIMEDOUT:
      return eTimeout;
    case CURLE_URL_MALFORMAT:
      return eInvalidArgument;
    case CURLE_PEER_FAILED_VERIFICATION:
      return eAccessDenied;
    default:
      return eUnspecified;
  }
}

// Holds references to the streams and the callback, since an asynchronous transfer goes on after
// the call that brought them has returned.
struct Order {
  std::string url;
  HttpRequestParams params;
  HttpMethod method;
  objptr_t<IStream> requestBody;
  objptr_t<IStream> responseBody;
  objptr_t<ICertificateCallback> certificates;
};

std::vector<std::uint8_t> Encode(X509* certificate) {
  // The first call has no buffer and only gives the length. The second moves its pointer past the
  // last byte, hence the separate `end`.
  std::vector<std::uint8_t> bytes(i2d_X509(certificate, nullptr));
  unsigned char* end = bytes.data();
  i2d_X509(certificate, &end);
  return bytes;
}

// One exchange with the server, over one proxy or none.
class Exchange {
 public:
  // Curl copies the option strings, so temporary ones may vanish, but it doesn't copy the header
  // list, which stays until the destructor. `order` and `response` must outlive the exchange. The
  // response is emptied first, so nothing of an earlier exchange remains.
  Exchange(const Order& order, const Proxy* proxy, HttpResponse& response)
      : m_order(order), m_response(response) {
    m_response = {};
    Set(CURLOPT_URL, order.url.c_str());
    Set(CURLOPT_PROTOCOLS_STR, "http,https");
    // Keeps curl from using signals for its timeouts, which would not suit requests on several
    // threads.
    Set(CURLOPT_NOSIGNAL, 1L);
    SetTimeouts();
    SetRedirects();
    SetTrust();
    SetProxy(proxy);
    SetHeaders();
    SetBodies();
  }
  ~Exchange() {
    curl_easy_cleanup(m_curl);
    curl_slist_free_all(m_headers);
  }
  Exchange(const Exchange&) = delete;

  CURL* Handle() const { return m_curl; }

  // Over http the proxy's 407 is the status of the answer itself. For an https url the proxy
  // refuses the CONNECT request instead, and curl keeps that code apart, so both are looked at.
  bool DoesProxyWantCredentials() const {
    long tunnelAnswer = 0;
    curl_easy_getinfo(m_curl, CURLINFO_HTTP_CONNECTCODE, &tunnelAnswer);
    return GetStatus() == kProxyAuthenticationRequired ||
           tunnelAnswer == kProxyAuthenticationRequired;
  }
  std::uint16_t GetStatus() const {
    long status = 0;
    curl_easy_getinfo(m_curl, CURLINFO_RESPONSE_CODE, &status);
    return static_cast<std::uint16_t>(status);
  }

 private:
  template <class Value>
  void Set(CURLoption option, Value value) {
    curl_easy_setopt(m_curl, option, value);
  }

  // With connectTimeout 0 and answerTimeout 10000, connecting may take 30000 ms and the whole
  // exchange 40000 ms. Without an answerTimeout there is no total limit: after connecting, only 60
  // seconds at less than a byte per second end it.
  void SetTimeouts() {
    const HttpRequestParams& params = m_order.params;
    const std::uint32_t connect = params.connectTimeout ? params.connectTimeout : kConnectTimeout;
    Set(CURLOPT_CONNECTTIMEOUT_MS, static_cast<long>(connect));
    if (params.answerTimeout) {
      Set(CURLOPT_TIMEOUT_MS, static_cast<long>(connect) + static_cast<long>(params.answerTimeout));
    }
    Set(CURLOPT_LOW_SPEED_LIMIT, 1L);
    Set(CURLOPT_LOW_SPEED_TIME, kSilenceTimeout);
  }

  void SetRedirects() {
    // Other methods get a 3xx answer as their result.
    if (m_order.method != HttpMethod::kGet) return;
    Set(CURLOPT_FOLLOWLOCATION, 1L);
    Set(CURLOPT_MAXREDIRS, static_cast<long>(m_order.params.value3));
    const bool isSecure = m_order.url.starts_with("https:");
    Set(CURLOPT_REDIR_PROTOCOLS_STR, isSecure ? "https" : "http,https");
  }

  // Without anybody who checks them, certificates need the trust of the machine.
  void SetTrust() {
    if (!m_order.certificates) return;
    // The OpenSSL context exists only once curl prepares the connection, so the check is put in
    // from a callback and not here.
    Set(CURLOPT_SSL_CTX_FUNCTION, &OnTlsContext);
    Set(CURLOPT_SSL_CTX_DATA, this);
  }

  // The variables of this process name no proxies for the product.
  void SetProxy(const Proxy* proxy) {
    Set(CURLOPT_NOPROXY, "");
    Set(CURLOPT_PROXY, proxy ? ToUtf8(proxy->address).c_str() : "");
    if (!proxy) return;
    Set(CURLOPT_PROXYPORT, static_cast<long>(proxy->port));
    // Without a user name the exchange goes out bare, and a 407 then makes SendOver ask for
    // credentials.
    if (proxy->credentials.userName.empty()) return;
    Set(CURLOPT_PROXYAUTH, CURLAUTH_ANY);
    Set(CURLOPT_PROXYUSERNAME, ToUtf8(proxy->credentials.userName).c_str());
    Set(CURLOPT_PROXYPASSWORD, ToUtf8(proxy->credentials.password).c_str());
  }

  void SetHeaders() {
    for (const HttpHeader& header : m_order.params.headers) {
      m_headers = curl_slist_append(m_headers, (header.name + ": " + header.value).c_str());
    }
    Set(CURLOPT_HTTPHEADER, m_headers);
    Set(CURLOPT_HEADERFUNCTION, &OnHeader);
    Set(CURLOPT_HEADERDATA, this);
  }

  void SetBodies() {
    Set(CURLOPT_WRITEFUNCTION, &OnAnswer);
    Set(CURLOPT_WRITEDATA, this);
    if (m_order.method == HttpMethod::kHead) Set(CURLOPT_NOBODY, 1L);
    if (m_order.method != HttpMethod::kUpload) return;
    std::uint64_t size = 0;
    if (m_order.requestBody) m_order.requestBody->GetSize(&size);
    // An earlier exchange, over another proxy or with other credentials, may have read the stream
    // already.
    OnRewind(this, 0, SEEK_SET);
    Set(CURLOPT_POST, 1L);
    Set(CURLOPT_POSTFIELDSIZE_LARGE, static_cast<curl_off_t>(size));
    Set(CURLOPT_READFUNCTION, &OnUpload);
    Set(CURLOPT_READDATA, this);
    Set(CURLOPT_SEEKFUNCTION, &OnRewind);
    Set(CURLOPT_SEEKDATA, this);
  }

  static CURLcode OnTlsContext(CURL*, void* context, void* self) {
    SSL_CTX_set_cert_verify_callback(static_cast<SSL_CTX*>(context), &OnCertificates, self);
    return CURLE_OK;
  }
  // Takes the place of OpenSSL's own check of the chain and passes on the certificates that the
  // server sent, in DER form. `trusted` starts as false, so a callback that leaves it alone
  // refuses. Returning 0 breaks off the handshake.
  static int OnCertificates(X509_STORE_CTX* context, void* object) {
    const auto* self = static_cast<const Exchange*>(object);
    ICertificateCallback::Chain chain;
    const auto* const sent = X509_STORE_CTX_get0_untrusted(context);
    for (int i = 0; i < sk_X509_num(sent); ++i) chain.push_back(Encode(sk_X509_value(sent, i)));
    // After a redirect it is another server.
    const char* url = nullptr;
    curl_easy_getinfo(self->m_curl, CURLINFO_EFFECTIVE_URL, &url);
    bool trusted = false;
    if (url) self->m_order.certificates->OnCheckCertificate(FromUtf8(url), chain, trusted);
    X509_STORE_CTX_set_error(context, trusted ? X509_V_OK : X509_V_ERR_APPLICATION_VERIFICATION);
    return trusted;
  }

  static std::size_t OnHeader(const char* data, std::size_t, std::size_t size, Exchange* self) {
    std::string_view line(data, size);
    while (line.ends_with('\r') || line.ends_with('\n')) line.remove_suffix(1);
    std::vector<HttpHeader>& headers = self->m_response.headers;
    // Each answer on the way to the last one begins anew.
    if (line.starts_with("HTTP/")) headers.clear();
    const std::size_t colon = line.find(':');
    if (colon == line.npos) return size;
    // An empty value needs the min: in "X-Empty:" the colon is at 7 and the search gives npos,
    // which becomes the size, 8. There substr gives an empty string, while npos would make it
    // throw.
    const std::size_t value = std::min(line.find_first_not_of(" \t", colon + 1), line.size());
    headers.push_back({std::string(line.substr(0, colon)), std::string(line.substr(value))});
    return size;
  }
  static std::size_t OnAnswer(const char* data, std::size_t, std::size_t size, Exchange* self) {
    IStream* const body = self->m_order.responseBody.Get();
    // What the proxy says instead of an answer is none.
    if (!body || self->DoesProxyWantCredentials()) return size;
    // The exchange returns the old value, so the sink hears of the answer once, before the first
    // byte of the body is written.
    if (!std::exchange(self->m_hasBody, true)) self->Announce(body);
    std::uint32_t written = 0;
    body->Write(data, static_cast<std::uint32_t>(size), &written);
    // Curl takes any number but `size` for an error, so a stream that accepts only a part fails
    // the request.
    return written;
  }
  void Announce(IStream* body) {
    m_response.status = GetStatus();
    if (const auto sink = TryQueryInterface<IHttpAnswerSink>(body)) sink->OnAnswer(m_response);
  }
  static std::size_t OnUpload(char* buffer, std::size_t, std::size_t size, Exchange* self) {
    IStream* const body = self->m_order.requestBody.Get();
    std::uint32_t read = 0;
    if (!body) return 0;
    const result_t result = body->Read(buffer, static_cast<std::uint32_t>(size), &read);
    // Curl reads 0 as the end of the body, so a failed read needs a code of its own.
    return QON_SUCCEEDED(result) ? read : CURL_READFUNC_ABORT;
  }
  // Curl calls this too when it has to send the body again, for instance after a proxy's
  // challenge. A request without a body has nothing to move and counts as done.
  static int OnRewind(Exchange* self, curl_off_t offset, int) {
    IStream* const body = self->m_order.requestBody.Get();
    const bool done = !body || QON_SUCCEEDED(body->Seek(IStream::kStart, offset, nullptr));
    return done ? CURL_SEEKFUNC_OK : CURL_SEEKFUNC_FAIL;
  }

  const Order& m_order;
  HttpResponse& m_response;
  CURL* const m_curl = curl_easy_init();
  curl_slist* m_headers = nullptr;
  bool m_hasBody = false;
};

// A request with all the exchanges that it takes.
class Transfer final : public HttpRequestBase {
 public:
  Transfer(IServiceLocator* locator, Order order) : m_locator(locator), m_order(std::move(order)) {}
  ~Transfer() override { curl_multi_cleanup(m_multi); }

  // Over the first proxy that can be reached.
  result_t Perform(HttpResponse& response) override {
    std::vector<Proxy> proxies;
    const result_t resolved = FindProxies(proxies);
    if (!QON_SUCCEEDED(resolved)) return resolved;
    if (proxies.empty()) return Send(nullptr, response);
    result_t result = eNotFound;
    for (Proxy& proxy : proxies) {
      result = SendOver(proxy, response);
      // An answer, a timeout or a cancellation settles the request. If the first of three proxies
      // can't be reached and the second answers, the third is not tried.
      if (result != eNotFound) break;
    }
    return result;
  }

  // May come from another thread. The wakeup ends a poll that could otherwise last a second. The
  // flag is not lowered again, so an exchange begun later in this transfer ends at once with
  // eCancelled.
  result_t Cancel() override {
    m_isCancelled = true;
    m_question.Cancel();
    curl_multi_wakeup(m_multi);
    return sOk;
  }

 private:
  result_t FindProxies(std::vector<Proxy>& proxies) {
    const auto detector = TryGetInterface<IProxyDetector>(m_locator);
    if (!detector) return sOk;
    return detector->ResolveProxy(FromUtf8(GetServer()), 1, kResolveTimeout, proxies);
  }
  // "host:port"
  std::string GetServer() const {
    const std::unique_ptr<CURLU, windows::ReleaseWith<&curl_url_cleanup>> url(curl_url());
    std::string server;
    if (curl_url_set(url.get(), CURLUPART_URL, m_order.url.c_str(), 0) != CURLUE_OK) return server;
    for (const CURLUPart part : {CURLUPART_HOST, CURLUPART_PORT}) {
      char* text = nullptr;
      if (curl_url_get(url.get(), part, &text, CURLU_DEFAULT_PORT) != CURLUE_OK) return {};
      server += server.empty() ? std::string(text) : ":" + std::string(text);
      curl_free(text);
    }
    return server;
  }

  // As long as the product has other credentials to offer.
  result_t SendOver(Proxy& proxy, HttpResponse& response) {
    // Curl would take an empty address for a direct connection, so such an entry counts as
    // unreachable.
    if (proxy.address.empty()) return eNotFound;
    result_t result = Send(&proxy, response);
    // The loop changes the flag, so this remembers that there was a refusal. Without one, nothing
    // is stored below.
    const bool wasRefused = m_isProxyRefusing;
    while (m_isProxyRefusing) {
      const auto product = TryGetInterface<IAsyncProxyCredentialsProvider>(m_locator);
      const result_t asked = product ? m_question.Ask(*product, proxy) : eAccessDenied;
      // A success other than sOk must not pass for a finished request, so it becomes
      // eAccessDenied. Failures go back unchanged.
      if (asked != sOk) return QON_SUCCEEDED(asked) ? eAccessDenied : asked;
      result = Send(&proxy, response);
    }
    const auto store = TryGetInterface<IProxyAuthStore>(m_locator);
    if (wasRefused && QON_SUCCEEDED(result) && store) store->StoreSucceedProxyAuth(proxy, proxy);
    return result;
  }

  result_t Send(const Proxy* proxy, HttpResponse& response) {
    const Exchange exchange(m_order, proxy, response);
    curl_multi_add_handle(m_multi, exchange.Handle());
    // Starts at 1 so that a transfer cancelled beforehand skips the loop and still counts as
    // unfinished: `end` is then null and the result eCancelled.
    int running = 1;
    while (running && !m_isCancelled) {
      curl_multi_perform(m_multi, &running);
      UpdateProgress(exchange.Handle());
      if (running) curl_multi_poll(m_multi, nullptr, 0, 1000, nullptr);
    }
    int left = 0;
    const CURLMsg* const end = running ? nullptr : curl_multi_info_read(m_multi, &left);
    // The message is curl's and is gone once the handle is removed, so its result is read before
    // that.
    result_t result = end ? ToResult(end->data.result) : eCancelled;
    m_isProxyRefusing = end && exchange.DoesProxyWantCredentials();
    response.status = exchange.GetStatus();
    curl_multi_remove_handle(m_multi, exchange.Handle());
    return result;
  }

  void UpdateProgress(CURL* curl) {
    curl_off_t sent = 0, toSend = 0, received = 0, toReceive = 0;
    curl_easy_getinfo(curl, CURLINFO_SIZE_UPLOAD_T, &sent);
    curl_easy_getinfo(curl, CURLINFO_CONTENT_LENGTH_UPLOAD_T, &toSend);
    curl_easy_getinfo(curl, CURLINFO_SIZE_DOWNLOAD_T, &received);
    curl_easy_getinfo(curl, CURLINFO_CONTENT_LENGTH_DOWNLOAD_T, &toReceive);
    // Curl gives -1 for a length it doesn't know, which is reported as 0.
    const auto count = [](curl_off_t size) {
      return static_cast<std::uint64_t>(std::max<curl_off_t>(size, 0));
    };
    SetProgress({count(toSend), count(sent)}, {count(toReceive), count(received)});
  }

  IServiceLocator* const m_locator;
  const Order m_order;
  CURLM* const m_multi = curl_multi_init();
  std::atomic<bool> m_isCancelled{false};
  ProxyQuestion m_question;
  bool m_isProxyRefusing = false;  // the last exchange
};

// The threads of the requests that nobody waits for.
class Network {
 public:
  explicit Network(IServiceLocator* locator) : m_locator(locator) {
    // Runs once in the process and its result is kept, so after a failure each later Network
    // throws too.
    static const CURLcode initialised = curl_global_init(CURL_GLOBAL_DEFAULT);
    const auto pools = TryGetInterface<IThreadPoolFactory>(locator);
    if (initialised != CURLE_OK || !pools ||
        !QON_SUCCEEDED(pools->Create({.workers = kWorkers}, "http", m_pool.Ref()))) {
      throw std::runtime_error("the HTTP client cannot work here");
    }
  }

  IServiceLocator* Locator() const { return m_locator; }

  result_t Run(const objptr_t<Transfer>& transfer, IHttpRequestCallback* callback) {
    {
      // Listed before Submit, because the task may reach Forget before Submit returns. The set
      // holds plain pointers; the task's own reference keeps the transfer alive until it has been
      // taken out.
      std::scoped_lock lock(m_lock);
      m_running.insert(transfer.Get());
    }
    const result_t result = m_pool->Submit(MakeObject<Task>(*this, transfer, callback).Get(), 0);
    if (!QON_SUCCEEDED(result)) Forget(transfer.Get());
    return result;
  }

  // Stop comes after the lock is released, as tasks that are ending need it in Forget. Requests
  // made through Client::Request are not in the set and are not cancelled here.
  void GoDown() {
    {
      std::scoped_lock lock(m_lock);
      for (Transfer* transfer : m_running) transfer->Cancel();
    }
    m_pool->Stop();
  }

 private:
  class Task final : public Object<ITask> {
   public:
    Task(Network& network, objptr_t<Transfer> transfer, IHttpRequestCallback* callback)
        : m_network(network), m_transfer(std::move(transfer)), m_callback(callback) {}
    result_t Run() override {
      m_transfer->Run(m_callback.Get());
      m_network.Forget(m_transfer.Get());
      return sOk;
    }

   private:
    Network& m_network;
    const objptr_t<Transfer> m_transfer;
    const objptr_t<IHttpRequestCallback> m_callback;
  };

  void Forget(Transfer* transfer) {
    std::scoped_lock lock(m_lock);
    m_running.erase(transfer);
  }

  IServiceLocator* const m_locator;
  objptr_t<IFrameworkThreadPool> m_pool;
  std::mutex m_lock;
  std::set<Transfer*> m_running;
};

class Client final : public Object<IHttpClient, ICertificateCallbackRegistrar> {
 public:
  explicit Client(std::shared_ptr<Network> network) : m_network(std::move(network)) {}

  result_t SetCallback(ICertificateCallback* callback) override {
    m_certificates = callback;
    return sOk;
  }

  result_t Request(const std::u16string& url, const HttpRequestParams& params, HttpMethod method,
                   IStream* requestBody, IStream* responseBody, HttpResponse& response) override {
    return Make({ToUtf8(url), params, method, requestBody, responseBody, m_certificates})
        ->Perform(response);
  }
  result_t RequestAsync(const std::u16string& url, const HttpRequestParams& params,
                        HttpMethod method, IStream* requestBody, IStream* responseBody,
                        IHttpRequestCallback* callback, IHttpRequest** request) override {
    const auto made =
        Make({ToUtf8(url), params, method, requestBody, responseBody, m_certificates});
    // Given first: the callback may come before this returns.
    *request = objptr_t<IHttpRequest>(made).Detach();
    const result_t result = m_network->Run(made, callback);
    // Adopt takes back the reference given out above and releases it at once, so the caller is
    // left with null and not with a request that never ran.
    if (!QON_SUCCEEDED(result)) objptr_t<IHttpRequest>::Adopt(std::exchange(*request, nullptr));
    return result;
  }

 private:
  objptr_t<Transfer> Make(Order order) const {
    return MakeObject<Transfer>(m_network->Locator(), std::move(order));
  }

  const std::shared_ptr<Network> m_network;
  // Held only while a request runs: it is often its owner.
  ICertificateCallback* m_certificates = nullptr;
};

class Factory final : public Object<IHttpClientFactory, IDefaultHttpClientFactory> {
 public:
  explicit Factory(IServiceLocator* locator) : m_network(std::make_shared<Network>(locator)) {}
  // Clients may still share the network, so its work is ended here and not when the last owner
  // goes.
  ~Factory() override { m_network->GoDown(); }

  result_t CreateClient(InterfaceId kind, IHttpClient** client) override {
    return kind == IHttpClient::iid ? CreateClient(client) : eInvalidArgument;
  }
  result_t CreateClient(IHttpClient** client) override {
    *client = MakeObject<Client>(m_network).Detach();
    return sOk;
  }

 private:
  const std::shared_ptr<Network> m_network;
};

}  // namespace

// Throws, and doesn't return null, when curl can't be initialised or no thread pool can be made.
// `locator` is kept as a plain pointer and must outlive the factory, its clients and their
// requests.
objptr_t<IHttpClientFactory> CreateHttpClientFactory(IServiceLocator* locator) {
  return MakeObject<Factory>(locator);
}

}  // namespace qon
