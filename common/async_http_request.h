// Uploads a file in the background: tells of its progress once a second and of its end once, both
// in the timer's thread. It gives up when the machine loses the internet.
//
//   AsyncHttpRequestHolder request(locator);
//   request.Start(url, file, [](result_t result) { … }, [](done, total, timeLeft) { … });
#pragma once

#include <array>
#include <functional>
#include <mutex>
#include <string>
#include <vector>

#include "platform/qon/http_client.h"
#include "platform/qon/network_information.h"
#include "platform/qon/service_locator.h"
#include "platform/qon/thread_pool.h"

namespace bl {

using qon::result_t;

class AsyncHttpRequest final
    : public qon::Object<qon::IHttpRequestCallback, qon::INetworkStateEvents, qon::ITask> {
 public:
  using CompletionCallback = std::function<void(result_t result)>;
  // The time left is in milliseconds, all ones while nobody can tell.
  using ProgressCallback =
      std::function<void(std::uint64_t transferred, std::uint64_t total, std::uint32_t timeLeft)>;

  AsyncHttpRequest(qon::IServiceLocator* locator, qon::InterfaceId clientKind);

  // One transfer at a time. What fails throws, and calls nobody.
  void Start(const std::u16string& url, qon::IStream* body, CompletionCallback completion,
             ProgressCallback progress);
  // With `notify` the completion is "cancelled", told before this returns.
  void Cancel(bool notify);

  result_t OnComplete(qon::IHttpRequest* request, const qon::HttpResponse& response) override;
  result_t OnError(qon::IHttpRequest* request, result_t result) override;
  result_t OnNetworkStateChanged(std::uint32_t state) override;
  // The timer's call.
  result_t Run() override;

 private:
  enum class State { kRunning, kCompleted, kInternetLost, kCancelled };
  static constexpr std::uint32_t kTickInterval = 1'000;  // milliseconds

  // Tells from the progress of the last five minutes how long the rest will take.
  class Estimate {
   public:
    std::uint32_t GetTimeLeft(std::uint64_t transferred, std::uint64_t total);

   private:
    std::array<std::uint64_t, 300> m_samples{};  // one for each tick
    std::size_t m_next = 0;
    bool m_isFull = false;
  };

  void WatchNetwork(qon::IServiceLocator* locator);
  bool HasInternet() const;
  void Send(const std::u16string& url, qon::IStream* body);
  void Complete(qon::IHttpRequest* request, result_t result);
  void ReportProgress();
  // Afterwards nobody is called any more. The caller may still tell of the end.
  CompletionCallback End(State state);

  qon::objptr_t<qon::ITimer> m_timer;
  qon::objptr_t<qon::INetworkInformationProvider> m_network;  // these two may be missing
  qon::objptr_t<qon::INetworkStateEventsSource> m_networkEvents;
  qon::objptr_t<qon::IHttpClient> m_client;

  std::mutex m_lock;  // guards the members below
  CompletionCallback m_completion;
  ProgressCallback m_progress;
  qon::objptr_t<qon::IHttpRequest> m_request;
  // Given up before their end, which the client will still tell.
  std::vector<qon::objptr_t<qon::IHttpRequest>> m_abandonedRequests;
  State m_state = State::kCompleted;
  result_t m_result = qon::sOk;
  Estimate m_estimate;
};

// Owns a request. Whoever lets it go hears nothing more.
class AsyncHttpRequestHolder {
 public:
  explicit AsyncHttpRequestHolder(qon::IServiceLocator* locator)
      : m_request(qon::MakeObject<AsyncHttpRequest>(locator, qon::IHttpClient::iid)) {}
  ~AsyncHttpRequestHolder() { m_request->Cancel(false); }
  AsyncHttpRequestHolder(const AsyncHttpRequestHolder&) = delete;

  void Start(const std::u16string& url, qon::IStream* body,
             AsyncHttpRequest::CompletionCallback completion,
             AsyncHttpRequest::ProgressCallback progress) {
    m_request->Start(url, body, std::move(completion), std::move(progress));
  }
  void Cancel() { m_request->Cancel(true); }

 private:
  const qon::objptr_t<AsyncHttpRequest> m_request;
};

}  // namespace bl
