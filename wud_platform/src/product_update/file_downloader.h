// Fetches a file by HTTP. What an earlier attempt has left of it is not fetched again, unless it
// was to become too large.
#pragma once

#include <condition_variable>
#include <functional>
#include <mutex>
#include <string>

#include "platform/qon/http_client.h"
#include "platform/qon/service_locator.h"
#include "platform/qon/tracer.h"
#include "wud_platform/src/product_update/product_update_detail.h"

namespace bl::product_update {

enum class DownloadOutcome : std::int32_t {
  kNone = -1,  // stopped, or failed before the server was asked
  kDone = 0,
  kFailed = 1,
  kNotFound = 2,
};

class FileDownloader {
 public:
  FileDownloader(qon::IServiceLocator* locator, qon::objptr_t<qon::ITracer> tracer,
                 std::uint64_t maximumSize = kMaximumSetupSize)
      : m_locator(locator), m_tracer(std::move(tracer)), m_maximumSize(maximumSize) {}
  ~FileDownloader() { Stop(); }

  // Returns when the file is there or cannot be had; throws when it cannot be written. Whoever
  // cancels sees to it first that the download is no longer wanted: it may not have begun yet.
  DownloadOutcome Download(const std::u16string& url, const std::u16string& path,
                           const std::function<bool()>& isWanted);
  // These may come from other threads. A download that is cancelled can be taken up again.
  void CancelDownloading();
  // For good. Returns when the running download has ended.
  void Stop();

 private:
  qon::objptr_t<qon::IStream> OpenTarget(const std::u16string& path) const;
  DownloadOutcome DownloadInto(const std::u16string& url, qon::IStream& file,
                               const std::function<bool()>& isWanted);
  // Null when the downloader has stopped or the download is no longer wanted.
  qon::objptr_t<qon::IHttpRequest> Send(const std::u16string& url,
                                        const qon::HttpRequestParams& params, qon::IStream* body,
                                        qon::IHttpRequestCallback* answer,
                                        const std::function<bool()>& isWanted);
  void TraceHeaders(const qon::HttpResponse& response) const;

  qon::IServiceLocator* const m_locator;
  const qon::objptr_t<qon::ITracer> m_tracer;
  const std::uint64_t m_maximumSize;

  std::mutex m_lock;  // guards the members below
  std::condition_variable m_done;
  bool m_stopped = false;
  qon::objptr_t<qon::IHttpClient> m_client;
  qon::objptr_t<qon::IHttpRequest> m_request;  // that is running
};

}  // namespace bl::product_update
