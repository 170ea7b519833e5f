#include "platform/qon/http_request.h"

namespace qon {

void HttpRequestBase::Run(IHttpRequestCallback* callback) {
  HttpResponse response;
  const result_t result = Perform(response);
  if (callback) {
    QON_SUCCEEDED(result) ? callback->OnComplete(this, response) : callback->OnError(this, result);
  }
  std::scoped_lock lock(m_lock);
  m_isDone = true;
  m_done.notify_all();
}

result_t HttpRequestBase::Wait() {
  std::unique_lock lock(m_lock);
  m_done.wait(lock, [this] { return m_isDone; });
  return sOk;
}

result_t HttpRequestBase::GetProgress(HttpProgress& upload, HttpProgress& download) {
  std::scoped_lock lock(m_lock);
  upload = m_upload;
  download = m_download;
  return sOk;
}

void HttpRequestBase::SetProgress(const HttpProgress& upload, const HttpProgress& download) {
  std::scoped_lock lock(m_lock);
  m_upload = upload;
  m_download = download;
}

}  // namespace qon
