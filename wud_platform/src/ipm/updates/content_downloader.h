// Fetches archives of content by HTTP, one at a time. A server that is asked by HTTPS must have the
// trust of the product's certificate check.
#pragma once

#include <mutex>
#include <string>

#include "platform/product/certificate_check.h"
#include "platform/qon/service_locator.h"
#include "platform/qon/tracer.h"
#include "qon/sync.h"

namespace bl::ipm {

struct IContentDownloader : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x7B2C62C9;
  // The file must be new. What has come of it stays, whatever the result.
  virtual qon::result_t Download(const std::string& url, const std::u16string& path) {
    return qon::eNotImplemented;
  }
  // For good; from any thread.
  virtual qon::result_t Stop() { return qon::eNotImplemented; }
};

class ContentDownloader final : public qon::Object<IContentDownloader, qon::ICertificateCallback,
                                                   product::ICertificateInfoSource> {
 public:
  static constexpr std::uint64_t kMaximumSize = 256 << 20;

  // Throws when the host has no HTTP client that lets others check certificates.
  explicit ContentDownloader(qon::IServiceLocator* locator);

  qon::result_t Download(const std::string& url, const std::u16string& path) override;
  qon::result_t Stop() override;

  qon::result_t OnCheckCertificate(const std::u16string& url, const Chain& chain,
                                   bool& trusted) override;

  qon::result_t GetConnectionInfo(product::ConnectionInfo& info) override;
  qon::result_t GetCertificateChain(Chain& chain) override;
  qon::result_t GetCertificateHash(product::CertificateHash& hash) override;

 private:
  bool IsStopped() { return !qon::CopyUnder(m_lock, m_client); }
  qon::result_t Fetch(const std::string& url, const std::u16string& path,
                      qon::HttpResponse& response);
  qon::result_t StartRequest(const std::string& url, qon::IStream* body,
                             qon::IHttpRequestCallback* collector);

  const qon::objptr_t<qon::IServiceLocator> m_serviceLocator;
  const qon::objptr_t<qon::ITracer> m_tracer;

  std::mutex m_lock;                         // guards these two
  qon::objptr_t<qon::IHttpClient> m_client;  // none after a stop
  qon::objptr_t<qon::IHttpRequest> m_request;

  // Of the running download: the check asks for them within the client's callback.
  Chain m_certificateChain;
  product::ConnectionInfo m_connection;
};

}  // namespace bl::ipm
