// What the requests of an HTTP client have in common, whichever way they take to the server.
#pragma once

#include <condition_variable>
#include <mutex>

#include "platform/qon/http_client.h"

namespace qon {

class HttpRequestBase : public Object<IHttpRequest, IHttpRequestProgress> {
 public:
  virtual result_t Perform(HttpResponse& response) = 0;
  // Performs the request, and tells of its end.
  void Run(IHttpRequestCallback* callback);

  result_t Wait() override;
  result_t GetProgress(HttpProgress& upload, HttpProgress& download) override;

 protected:
  void SetProgress(const HttpProgress& upload, const HttpProgress& download);

 private:
  std::mutex m_lock;  // guards the members below
  std::condition_variable m_done;
  bool m_isDone = false;
  HttpProgress m_upload;
  HttpProgress m_download;
};

}  // namespace qon
