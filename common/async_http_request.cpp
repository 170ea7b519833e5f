#include "common/async_http_request.h"

#include <algorithm>

#include "qon/query_interface_cast.h"
#include "qon/sync.h"
#include "qon/system.h"
#include "qon/trace.h"
#include "wud_platform/bl/module_tracer.h"
#include "wud_platform/bl/retried_step.h"

namespace bl {
namespace {

constexpr const char* kSource = "include\\wud_platform/common/async_http_request";
constexpr std::uint16_t kFirstFailedStatus = 300;
constexpr std::uint32_t kUnknownTime = 0xFFFFFFFF;

// Requests end in destructors, too, where nothing may be thrown.
void Guarded(const std::function<result_t()>& call) { qon::Guard(ModuleTracer().Get(), call); }

}  // namespace

std::uint32_t AsyncHttpRequest::Estimate::GetTimeLeft(std::uint64_t transferred,
                                                      std::uint64_t total) {
  const std::uint64_t window = (m_isFull ? m_samples.size() : m_next + 1) * kTickInterval;
  const std::uint64_t before = std::exchange(m_samples[m_next], transferred);
  m_next = (m_next + 1) % m_samples.size();
  if (m_next == 0) m_isFull = true;
  if (transferred <= before || total < transferred) return kUnknownTime;
  const std::uint64_t timeLeft = (total - transferred) * window / (transferred - before);
  return static_cast<std::uint32_t>(std::min<std::uint64_t>(timeLeft, kUnknownTime));
}

AsyncHttpRequest::AsyncHttpRequest(qon::IServiceLocator* locator, qon::InterfaceId clientKind)
    : m_timer(qon::GetInterface<qon::ITimer>(locator)) {
  std::uint32_t windows = 0;
  if (qon::QON_SUCCEEDED(qon::GetOsVersionMajor(windows)) && windows > 5) WatchNetwork(locator);
  qon::objptr_t<qon::IHttpClientFactory> factory;
  result_t result = qon::GetInterface(locator, factory);
  if (qon::QON_SUCCEEDED(result)) result = factory->CreateClient(clientKind, m_client.Ref());
  if (!qon::QON_SUCCEEDED(result)) {
    throw qon::ResultCodeException(kSource, 0, result, u"Failed to get http client");
  }
}

void AsyncHttpRequest::WatchNetwork(qon::IServiceLocator* locator) {
  const result_t result = qon::GetInterface(locator, m_network);
  if (!qon::QON_SUCCEEDED(result)) {
    QON_TRACE(qon::TryGetInterface<qon::ITracer>(locator), 300)
        << "Failed to get INetworkInformationProvider, error " << qon::ResultText{result};
    return;
  }
  m_networkEvents = qon::GetInterface<qon::INetworkStateEventsSource>(locator);
}

bool AsyncHttpRequest::HasInternet() const {
  std::uint32_t state = 0;
  const bool isKnown = m_network && qon::QON_SUCCEEDED(m_network->GetNetworkState(state));
  return !isKnown || (state & qon::NetworkStateInternet);
}

void AsyncHttpRequest::Start(const std::u16string& url, qon::IStream* body,
                             CompletionCallback completion, ProgressCallback progress) {
  {
    std::scoped_lock lock(m_lock);
    m_completion = std::move(completion);
    m_progress = std::move(progress);
    m_state = State::kRunning;
    m_estimate = {};
  }
  try {
    Send(url, body);
    if (m_networkEvents) m_networkEvents->Subscribe(this);
    if (!HasInternet()) {
      throw qon::ResultCodeException(kSource, 0, qon::eUnspecified,
                                     u"Can not complete http request: no internet connection");
    }
  } catch (...) {
    Cancel(false);
    throw;
  }
  // An upload that has ended already has its last call of the timer before it. One of which no
  // progress can be told goes on all the same.
  std::scoped_lock lock(m_lock);
  if (m_state != State::kRunning) return;
  m_timer->RunPeriodic(this, kTickInterval);
}

void AsyncHttpRequest::Send(const std::u16string& url, qon::IStream* body) {
  qon::objptr_t<qon::IHttpRequest> request;
  const result_t result =
      m_client->RequestAsync(url, {}, qon::HttpMethod::kUpload, body, nullptr, this, request.Ref());
  if (!qon::QON_SUCCEEDED(result)) {
    throw qon::ResultCodeException(kSource, 0, result,
                                   u"Failed to make async http request to " + url);
  }
  {
    std::scoped_lock lock(m_lock);
    if (m_completion) m_request = request;
    if (m_state != State::kCancelled) return;
    m_abandonedRequests.push_back(request);
  }
  request->Cancel();
}

void AsyncHttpRequest::Cancel(bool notify) {
  const CompletionCallback completion = End(State::kCancelled);
  if (notify && completion) completion(qon::eCancelled);
}

AsyncHttpRequest::CompletionCallback AsyncHttpRequest::End(State state) {
  Guarded([this] { return m_timer->Stop(this); });
  // These go after the lock is left: they may hold whoever owns this request.
  CompletionCallback completion;
  ProgressCallback progress;
  qon::objptr_t<qon::IHttpRequest> request;
  bool isOpen;
  {
    std::scoped_lock lock(m_lock);
    completion.swap(m_completion);
    progress.swap(m_progress);
    std::swap(request, m_request);
    isOpen = request && m_state != State::kCompleted;
    if (isOpen) m_abandonedRequests.push_back(request);
    m_state = state;
  }
  if (isOpen) Guarded([&] { return request->Cancel(); });
  if (m_networkEvents) Guarded([this] { return m_networkEvents->Unsubscribe(this); });
  return completion;
}

result_t AsyncHttpRequest::OnComplete(qon::IHttpRequest* request,
                                      const qon::HttpResponse& response) {
  Complete(request, response.status < kFirstFailedStatus ? qon::sOk : qon::eUnspecified);
  return qon::sOk;
}

result_t AsyncHttpRequest::OnError(qon::IHttpRequest* request, result_t result) {
  Complete(request, result);
  return qon::sOk;
}

void AsyncHttpRequest::Complete(qon::IHttpRequest* request, result_t result) {
  {
    std::scoped_lock lock(m_lock);
    if (std::erase(m_abandonedRequests, request) != 0 || !m_completion) return;
    m_result = m_state == State::kInternetLost ? qon::eUnspecified : result;
    m_state = State::kCompleted;
  }
  Guarded([this] { return m_timer->Stop(this); });
  // In a thread of the client, which catches nothing. Nobody else tells of the end.
  m_timer->RunOnce(this, 1);
}

result_t AsyncHttpRequest::OnNetworkStateChanged(std::uint32_t state) {
  qon::objptr_t<qon::IHttpRequest> request;
  {
    std::scoped_lock lock(m_lock);
    if ((state & qon::NetworkStateInternet) || !m_request || m_state != State::kRunning) {
      return qon::sOk;
    }
    m_state = State::kInternetLost;
    request = m_request;
  }
  Guarded([&] { return request->Cancel(); });
  return qon::sOk;
}

result_t AsyncHttpRequest::Run() {
  result_t result;
  {
    std::unique_lock lock(m_lock);
    if (m_state == State::kRunning) {
      lock.unlock();
      ReportProgress();
      return qon::sOk;
    }
    result = m_state == State::kInternetLost ? qon::eUnspecified : m_result;
  }
  const CompletionCallback completion = End(State::kCompleted);
  if (completion) completion(result);
  return qon::sOk;
}

void AsyncHttpRequest::ReportProgress() {
  const auto request = qon::CopyUnder(m_lock, m_request);
  const auto counters = qon::TryQueryInterface<qon::IHttpRequestProgress>(request.Get());
  qon::HttpProgress upload, download;
  if (!counters || !qon::QON_SUCCEEDED(counters->GetProgress(upload, download))) upload = {};
  ProgressCallback progress;
  std::uint32_t timeLeft;
  {
    std::scoped_lock lock(m_lock);
    progress = m_progress;
    timeLeft = m_estimate.GetTimeLeft(upload.done, upload.total);
  }
  if (progress) progress(upload.done, upload.total, timeLeft);
}

}  // namespace bl
