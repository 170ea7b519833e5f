// Answers requests for content at once, or after the update that runs or that they ask for.
#pragma once

#include <list>
#include <map>
#include <mutex>

#include "content_subscribers.h"
#include "platform/qon/service_locator.h"
#include "platform/qon/tracer.h"

namespace bl::ipm {

class ContentAsyncRequestsHandler {
 public:
  // The service owns this, and tells it of its updates.
  ContentAsyncRequestsHandler(qon::IServiceLocator* locator, IContentService& content);

  // "False" when the server should be asked first and nobody can: the callback is never called
  // then.
  qon::result_t Add(const ContentKey& key, IContentRequestCallback* callback, bool onlyUpdated);
  // "Not found" when it waits nowhere.
  qon::result_t Remove(qon::SerialId type, const IContentRequestCallback* callback);
  // Those who wait are let go without an answer.
  void Shutdown();

  void OnContentUpdateStarted();
  void OnContentSynchronized(qon::result_t result);

 private:
  struct Request {
    Listener<IContentRequestCallback> callback;
    bool onlyUpdated;
  };
  using Requests = std::list<Request>;

  void ProcessRequests(const ContentKey& key, const Requests& requests, qon::result_t lastUpdate,
                       OutsideCallsInProgress& calls);

  qon::IServiceLocator* const m_locator;
  IContentService& m_content;
  const qon::objptr_t<qon::ITracer> m_tracer;

  std::mutex m_lock;  // guards the next; never held while others are called
  std::map<ContentKey, Requests> m_requests;
  bool m_isUpdating = false;
  std::uint32_t m_updates = 0;  // that have ended
  qon::result_t m_lastUpdate = qon::sOk;
};

}  // namespace bl::ipm
