/*
 * Answers HTTP requests from a map of pages, without any socket. A Client turns each call into a
 * Request, which runs on the caller's thread or on one that the Network starts. The Request reads
 * its upload, is recorded, looks up its page and writes the body to the response stream. Pages,
 * recorded requests, threads and the turn counter are shared through the Network under one lock.
 * Clients may outlive Web, whose destructor wakes the held requests and joins their threads.
 */
#include "platform/testing/web.h"

#include <algorithm>
#include <condition_variable>
#include <map>
#include <mutex>
#include <optional>
#include <stdexcept>
#include <thread>

#include "platform/qon/http_request.h"
#include "platform/testing/host_service.h"
#include "qon/query_interface_cast.h"

namespace fake {
namespace {

const HostService<Web, qon::IHttpClientFactory, qon::IDefaultHttpClientFactory> kService;

using qon::QON_SUCCEEDED;
using qon::result_t;

// Appends until a read brings nothing: full reads of 5000 bytes come as 4096, 904 and 0.
result_t ReadAll(qon::IStream* stream, std::string& text) {
  char buffer[4096];
  std::uint32_t read = 0;
  result_t result = qon::sOk;
  do {
    result = stream->Read(buffer, sizeof(buffer), &read);
    text.append(buffer, read);
  } while (QON_SUCCEEDED(result) && read > 0);
  return result;
}

}  // namespace

// The pages, and the threads of the requests that are on their way to them.
class Web::Network {
 public:
  void Put(std::u16string url, WebPage page) {
    std::scoped_lock lock(m_lock);
    m_pages[std::move(url)] = std::move(page);
  }
  // Whoever sees the request may let it go on at once: its turn is that of this moment.
  std::optional<WebPage> Receive(WebRequest request, int& turn) {
    std::scoped_lock lock(m_lock);
    turn = m_turn;
    // The lookup has to come before the request, and its url with it, is moved away. An address
    // without a page is recorded too.
    const auto found = m_pages.find(request.url);
    m_requests.push_back(std::move(request));
    // The page is copied, so a later Put does not change an answer under way.
    return found == m_pages.end() ? std::nullopt : std::optional(found->second);
  }
  bool ThrowsAtCancel(const std::u16string& url) {
    std::scoped_lock lock(m_lock);
    const auto found = m_pages.find(url);
    return found != m_pages.end() && found->second.throwsAtCancel;
  }
  std::vector<WebRequest> TakeRequests() {
    std::scoped_lock lock(m_lock);
    return std::exchange(m_requests, {});
  }

  // False when the request was cancelled meanwhile.
  bool WaitToGoOn(int turn, const std::atomic<bool>& isCancelled) {
    std::unique_lock lock(m_lock);
    // A request received at turn 3 waits until the turn is 4. If GoOn came before the wait, the
    // turn has already changed and it does not sleep. One GoOn releases all that are held.
    m_changed.wait(lock, [&] { return m_isDown || isCancelled || m_turn != turn; });
    return !m_isDown && !isCancelled;
  }
  void GoOn() {
    std::scoped_lock lock(m_lock);
    ++m_turn;
    m_changed.notify_all();
  }
  void Cancel(std::atomic<bool>& isCancelled) {
    std::scoped_lock lock(m_lock);
    // Set under the lock although it is atomic: otherwise a waiter could check the flag, miss the
    // notification and then sleep on.
    isCancelled = true;
    m_changed.notify_all();
  }

  result_t Run(std::function<void()> request) {
    std::scoped_lock lock(m_lock);
    // Checked under the lock that GoDown takes, so no thread can be added after the list was
    // collected for joining.
    if (m_isDown) return qon::eInvalidState;
    // Finished threads stay in the list until GoDown joins them.
    m_threads.emplace_back(std::move(request));
    return qon::sOk;
  }
  void GoDown() {
    std::vector<std::thread> threads;
    {
      std::scoped_lock lock(m_lock);
      m_isDown = true;
      m_changed.notify_all();
      std::swap(threads, m_threads);
    }
    // Joined outside the lock, because the requests need it to finish. Must not be called from a
    // request's own thread, which would then join itself.
    for (std::thread& thread : threads) thread.join();
  }

 private:
  std::mutex m_lock;
  std::condition_variable m_changed;
  std::map<std::u16string, WebPage> m_pages;
  std::vector<WebRequest> m_requests;
  std::vector<std::thread> m_threads;
  int m_turn = 0;
  bool m_isDown = false;
};

class Web::Request final : public qon::HttpRequestBase {
 public:
  struct Order {
    WebRequest request;
    qon::objptr_t<qon::IStream> requestBody;
    qon::objptr_t<qon::IStream> responseBody;
    qon::objptr_t<qon::ICertificateCallback> certificates;
  };

  Request(std::shared_ptr<Network> network, Order order)
      : m_network(std::move(network)), m_order(std::move(order)) {}

  result_t Perform(qon::HttpResponse& response) override {
    if (m_order.requestBody) {
      // The upload goes into the recorded request, where TakeRequests shows it to the test.
      const result_t read = ReadAll(m_order.requestBody.Get(), m_order.request.body);
      if (!QON_SUCCEEDED(read)) return read;
      m_upload = {m_order.request.body.size(), m_order.request.body.size()};
      SetProgress(m_upload, {});
    }
    const std::u16string url = m_order.request.url;
    // Passes a copy, since Cancel still reads the url from `m_order`.
    const std::optional<WebPage> page = m_network->Receive(m_order.request, m_turn);
    if (!page) return qon::eNotFound;
    // By now the request is recorded, so the test sees it even when the certificate is turned
    // down.
    if (url.starts_with(u"https") && !IsTrusted(url, page->certificates)) return qon::eAccessDenied;
    response.status = page->status;
    response.headers = page->headers;
    const auto sink = qon::TryQueryInterface<qon::IHttpAnswerSink>(m_order.responseBody.Get());
    // The sink learns status and headers before the first byte of the body. For an empty body it
    // is not called.
    if (sink && !page->body.empty()) sink->OnAnswer(response);
    return Receive(*page);
  }

  result_t Cancel() override {
    // The cancellation takes effect before the exception, which reaches only the caller.
    m_network->Cancel(m_isCancelled);
    if (m_network->ThrowsAtCancel(m_order.request.url)) throw std::runtime_error("Cancel fails");
    return qon::sOk;
  }

 private:
  bool IsTrusted(const std::u16string& url, const qon::ICertificateCallback::Chain& chain) {
    // Without a callback every chain passes. With one the answer starts as false, so a callback
    // that leaves it alone refuses.
    bool trusted = !m_order.certificates;
    if (!trusted) m_order.certificates->OnCheckCertificate(url, chain, trusted);
    return trusted;
  }

  result_t Receive(const WebPage& page) {
    const std::string_view body = page.body;
    // A held body of 11 bytes goes out as 5 and 6. One that is not held has an empty first part,
    // which still reports progress 0 of the total.
    const std::size_t half = page.isHeld ? body.size() / 2 : 0;
    result_t result = Write(body.substr(0, half), body.size());
    if (page.isHeld && !m_network->WaitToGoOn(m_turn, m_isCancelled)) return qon::eCancelled;
    // Cancellation takes precedence over a failed write.
    if (m_isCancelled) return qon::eCancelled;
    if (QON_SUCCEEDED(result)) result = Write(body.substr(half), body.size());
    return result;
  }
  result_t Write(std::string_view part, std::size_t total) {
    if (m_order.responseBody && !part.empty()) {
      const result_t result = m_order.responseBody->Write(
          part.data(), static_cast<std::uint32_t>(part.size()), nullptr);
      if (!QON_SUCCEEDED(result)) return result;
    }
    // Progress advances even when there is no stream to write to.
    m_done += part.size();
    SetProgress(m_upload, {total, m_done});
    return qon::sOk;
  }

  const std::shared_ptr<Network> m_network;
  Order m_order;
  // Atomic, because Cancel may come from another thread while the body is written.
  std::atomic<bool> m_isCancelled{false};
  int m_turn = 0;
  qon::HttpProgress m_upload;
  std::uint64_t m_done = 0;  // of the answer
};

class Web::Client final : public qon::Object<qon::IHttpClient, qon::ICertificateCallbackRegistrar> {
 public:
  explicit Client(std::shared_ptr<Network> network) : m_network(std::move(network)) {}

  // Counts for requests made from now on; earlier ones keep the callback they were made with. The
  // client holds no reference, so the callback must live until it is replaced.
  result_t SetCallback(qon::ICertificateCallback* callback) override {
    m_certificates = callback;
    return qon::sOk;
  }
  result_t Request(const std::u16string& url, const qon::HttpRequestParams& params,
                   qon::HttpMethod method, qon::IStream* requestBody, qon::IStream* responseBody,
                   qon::HttpResponse& response) override {
    // Runs on the caller's thread: for a held page it blocks until another thread calls GoOn.
    return Make(url, params, method, requestBody, responseBody)->Perform(response);
  }
  result_t RequestAsync(const std::u16string& url, const qon::HttpRequestParams& params,
                        qon::HttpMethod method, qon::IStream* requestBody,
                        qon::IStream* responseBody, qon::IHttpRequestCallback* callback,
                        qon::IHttpRequest** request) override {
    const auto made = Make(url, params, method, requestBody, responseBody);
    // The thread holds its own references to request and callback, so the caller may release both.
    const result_t result =
        m_network->Run([made, callback = qon::objptr_t(callback)] { made->Run(callback.Get()); });
    // The thread is already running, so the callback may be called before `*request` is set. On
    // failure `*request` is left alone.
    if (QON_SUCCEEDED(result)) *request = qon::objptr_t<qon::IHttpRequest>(made).Detach();
    return result;
  }

 private:
  qon::objptr_t<Web::Request> Make(const std::u16string& url, const qon::HttpRequestParams& params,
                                   qon::HttpMethod method, qon::IStream* requestBody,
                                   qon::IStream* responseBody) {
    // The body of the recorded request stays empty until Perform reads the stream.
    return qon::MakeObject<Web::Request>(
        m_network,
        Web::Request::Order{
            {url, method, params.headers, {}}, requestBody, responseBody, m_certificates});
  }

  const std::shared_ptr<Network> m_network;
  // Held only while a request runs: it is often its owner.
  qon::ICertificateCallback* m_certificates = nullptr;
};

Web::Web() : m_network(std::make_shared<Network>()) {}
Web::~Web() { m_network->GoDown(); }

void Web::Put(std::u16string url, WebPage page) { m_network->Put(std::move(url), std::move(page)); }
void Web::GoOn() { m_network->GoOn(); }
std::vector<WebRequest> Web::TakeRequests() { return m_network->TakeRequests(); }

result_t Web::CreateClient(qon::InterfaceId kind, qon::IHttpClient** client) {
  // Other kinds are refused, and `client` stays as it was.
  return kind == qon::IHttpClient::iid ? CreateClient(client) : qon::eInvalidArgument;
}
result_t Web::CreateClient(qon::IHttpClient** client) {
  *client = qon::MakeObject<Client>(m_network).Detach();
  return qon::sOk;
}

}  // namespace fake
