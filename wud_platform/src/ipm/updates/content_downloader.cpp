/*
 * Downloads a URL into a new file and lets another thread stop it. Download calls Fetch, which
 * starts an asynchronous request and waits for it, while Body receives the content and
 * ResponseCollector the outcome. Stop takes the client away for good and cancels the running
 * request; m_lock guards both pointers. When the client asks OnCheckCertificate, the chain and the
 * address are kept in members, and the check gets this object to read them back from.
 */
#include "wud_platform/src/ipm/updates/content_downloader.h"

#include <openssl/sha.h>

#include "platform/qon/file_factory.h"
#include "qon/exception.h"
#include "qon/system.h"
#include "qon/text.h"
#include "qon/trace.h"
#include "qon/url.h"

namespace bl::ipm {
namespace {

using qon::QON_SUCCEEDED;
using qon::result_t;

constexpr const char* kSource = "update_content_task\\downloader";
constexpr const char* kTag = "bl\tipm.content.updater ";
constexpr std::uint32_t kHttpsPort = 443;

// The callbacks only record, and Fetch reads the fields after Wait. An answer such as 404 that
// arrives through OnComplete leaves the result at sOk, so Download looks at the status itself.
struct ResponseCollector final : qon::Object<qon::IHttpRequestCallback> {
  result_t OnComplete(qon::IHttpRequest*, const qon::HttpResponse& answer) override {
    response = answer;
    return qon::sOk;
  }
  result_t OnError(qon::IHttpRequest*, result_t error) override {
    result = error;
    return qon::sOk;
  }
  qon::HttpResponse response;
  result_t result = qon::sOk;
};

// The file that a body goes to. Clients may hold it longer than the request runs, but a file that
// is open cannot be checked: Close lets go of it.
class Body final : public qon::Object<qon::IStream> {
 public:
  explicit Body(qon::objptr_t<qon::IStream> file) : m_file(std::move(file)) {}

  result_t Write(const void* data, std::uint32_t count, std::uint32_t* written) override {
    // Compared with the room left, so that no addition can wrap. m_size never passes the limit,
    // since a block that is too big is refused before it counts.
    if (count > ContentDownloader::kMaximumSize - m_size) return qon::eInvalidSize;
    m_size += count;
    return m_file->Write(data, count, written);
  }
  result_t GetPosition(std::uint64_t* position) override { return m_file->GetPosition(position); }
  result_t GetSize(std::uint64_t* size) override { return m_file->GetSize(size); }
  result_t Flush() override { return m_file->Flush(); }

  void Close() { m_file = nullptr; }

 private:
  qon::objptr_t<qon::IStream> m_file;
  std::uint64_t m_size = 0;
};

result_t CreateFile(qon::IServiceLocator* locator, const std::u16string& path,
                    qon::IStream** file) {
  using qon::IFileFactory;
  qon::objptr_t<IFileFactory> files;
  const result_t result = qon::GetInterface(locator, files, IFileFactory::clsid);
  if (!QON_SUCCEEDED(result)) return result;
  // With kCreateNew the path must not exist yet.
  return files->Open(path, IFileFactory::kWrite, IFileFactory::kShareRead,
                     IFileFactory::Disposition::kCreateNew, IFileFactory::kNormalAttributes, file);
}

std::uint32_t ParsePort(std::u16string_view text) {
  if (text.empty()) return kHttpsPort;
  const auto digits = qon::string_cast<std::string>(text);
  std::size_t end = 0;
  // stoll stops at the first character that is no digit: for "84x", end is 2 and not 3, so the
  // port is refused. It throws by itself when there is no number or too large a one. Either way
  // OnCheckCertificate leaves the certificate untrusted.
  const long long port = std::stoll(digits, &end);
  if (end != digits.size()) throw std::invalid_argument("the port is no number");
  return static_cast<std::uint32_t>(port);
}

}  // namespace

ContentDownloader::ContentDownloader(qon::IServiceLocator* locator)
    : m_serviceLocator(locator), m_tracer(qon::TryGetInterface<qon::ITracer>(locator)) {
  qon::objptr_t<qon::IDefaultHttpClientFactory> clients;
  qon::CheckResult(qon::GetInterface(locator, clients), kSource, 31);
  qon::CheckResult(clients->CreateClient(m_client.Ref()), kSource, 32);
  qon::objptr_t<qon::ICertificateCallbackRegistrar> registrar;
  qon::CheckResult(m_client->QueryInterface(registrar->iid, registrar.RefVoid()), kSource, 34);
  qon::CheckResult(registrar->SetCallback(this), kSource, 35);
}

result_t ContentDownloader::Download(const std::string& url, const std::u16string& path) {
  if (IsStopped()) return qon::eInvalidState;
  QON_TRACE(m_tracer, 700) << kTag << "Download " << url;
  qon::HttpResponse response;
  const result_t result = Fetch(url, path, response);
  if (!QON_SUCCEEDED(result) || response.status != 200) {
    QON_TRACE(m_tracer, 300) << kTag << "Download failure, err = " << qon::Hex(result)
                             << "; HTTP response code " << response.status;
    // An error page is no archive.
    return QON_SUCCEEDED(result) ? qon::eUnspecified : result;
  }
  // Stop may have come while the request was ending, so even a complete file can be reported as
  // cancelled.
  if (IsStopped()) return qon::eCancelled;
  QON_TRACE(m_tracer, 700) << kTag << "Saved to " << path << " (HTTP response code "
                           << response.status << ")";
  return result;
}

result_t ContentDownloader::Fetch(const std::string& url, const std::u16string& path,
                                  qon::HttpResponse& response) {
  qon::objptr_t<qon::IStream> file;
  const result_t created = CreateFile(m_serviceLocator.Get(), path, file.Ref());
  if (!QON_SUCCEEDED(created)) {
    QON_TRACE(m_tracer, 300) << kTag << "Can not create " << path
                             << " for writing, err = " << qon::Hex(created);
    return created;
  }
  const auto body = qon::MakeObject<Body>(std::move(file));
  const auto collector = qon::MakeObject<ResponseCollector>();
  const result_t started = StartRequest(url, body.Get(), collector.Get());
  if (!QON_SUCCEEDED(started)) return started;
  // Only this thread takes the request away.
  m_request->Wait();
  // Comes after Wait, since Write needs the file until the request is over. Wait itself runs
  // without the lock, or Stop could not get in to cancel.
  body->Close();
  response = collector->response;
  std::scoped_lock lock(m_lock);
  m_request = nullptr;
  return collector->result;
}

result_t ContentDownloader::StartRequest(const std::string& url, qon::IStream* body,
                                         qon::IHttpRequestCallback* collector) {
  qon::HttpRequestParams params;
  params.value3 = 10;
  // The lock is held until m_request is set. Stop thus comes either before, and the client is
  // gone, or after, and finds a request to cancel.
  std::scoped_lock lock(m_lock);
  if (!m_client) return qon::eCancelled;
  return m_client->RequestAsync(qon::string_cast<std::u16string>(url), params,
                                qon::HttpMethod::kGet, nullptr, body, collector, m_request.Ref());
}

result_t ContentDownloader::Stop() {
  qon::objptr_t<qon::IHttpRequest> request;
  qon::objptr_t<qon::IHttpClient> client;
  {
    std::scoped_lock lock(m_lock);
    // Only the pointers change hands under the lock. Cancel is called after it is released,
    // because Fetch needs the same lock to finish.
    request = m_request;
    std::swap(client, m_client);
  }
  // Downloads end in destructors, too, where nothing may be thrown.
  return request ? qon::Guard(m_tracer.Get(), [&] { return request->Cancel(); }) : qon::sOk;
}

result_t ContentDownloader::OnCheckCertificate(const std::u16string& url, const Chain& chain,
                                               bool& trusted) {
  // Set first, so that an exception on the way leaves the certificate untrusted.
  trusted = false;
  return qon::Guard(m_tracer.Get(), [&] {
    // Chain, host and port must be in place before Check, which gets this object and can ask for
    // them.
    m_certificateChain = chain;
    const qon::network::Url parsed(url);
    m_connection.host = qon::string_cast<std::string>(parsed.host);
    m_connection.port = ParsePort(parsed.port);

    qon::objptr_t<product::ICertificateCheck> check;
    qon::CheckResult(qon::GetInterface(m_serviceLocator.Get(), check), kSource, 245);
    product::CertificateVerdict verdict;
    const result_t checked = check->Check(this, verdict);
    qon::CheckResult(checked, kSource, 246);
    // Any other success comes without a verdict.
    trusted = checked == qon::sOk && verdict.verdict == 0;
    QON_TRACE(m_tracer, 700) << kTag << "Certificate check result for url " << url << ": "
                             << (trusted ? "trusted" : "not trusted");
  });
}

result_t ContentDownloader::GetConnectionInfo(product::ConnectionInfo& info) {
  info = m_connection;
  return qon::sOk;
}

result_t ContentDownloader::GetCertificateChain(Chain& chain) {
  chain = m_certificateChain;
  return qon::sOk;
}

result_t ContentDownloader::GetCertificateHash(product::CertificateHash& hash) {
  // The chain is empty until OnCheckCertificate has stored one, and front must not be called on an
  // empty chain.
  if (!qon::TraceFailedCheck(m_tracer.Get(), kSource, 204, "!m_certificateChain.empty()",
                             !m_certificateChain.empty())) {
    return qon::eUnexpected;
  }
  const auto& own = m_certificateChain.front();
  // The hash covers the bytes of the first certificate only and fills 20 bytes.
  SHA1(own.data(), own.size(), hash.data());
  return qon::sOk;
}

}  // namespace bl::ipm
