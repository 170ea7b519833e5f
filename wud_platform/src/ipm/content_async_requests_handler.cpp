/*
 * Answers requests for content, either at once or when an update ends. Add may first ask the
 * server for an update, then decides under the lock whether the request joins the waiting ones or
 * is answered in the same call. The service reports the start and end of updates, and the end
 * hands all waiting requests to ProcessRequests. A counter of finished updates lets Add notice one
 * that ended while it was asking the server.
 */
#include "content_async_requests_handler.h"

#include <algorithm>

#include "content_updates.h"
#include "qon/exception.h"
#include "qon/trace.h"

namespace bl::ipm {
namespace {

using qon::result_t;

constexpr const char* kSource = "content_async_requests_handler";

}  // namespace

ContentAsyncRequestsHandler::ContentAsyncRequestsHandler(qon::IServiceLocator* locator,
                                                         IContentService& content)
    : m_locator(locator),
      m_content(content),
      m_tracer(qon::CreatePrefixedTracer(locator, "bl\t[ipm.async_request_handler]")) {}

result_t ContentAsyncRequestsHandler::Add(const ContentKey& key, IContentRequestCallback* callback,
                                          bool onlyUpdated) {
  const Request request{Listener(*callback), onlyUpdated};
  result_t poked = qon::sFalse;
  std::unique_lock lock(m_lock);
  const std::uint32_t updatesBefore = m_updates;
  if (onlyUpdated) {
    // The server may report the start and even the end of an update from within the poke. Those
    // calls take the same lock, which is not recursive, so holding it here would block forever.
    lock.unlock();
    QON_TRACE(m_tracer, 700) << "Add: trying to poke server request";
    const auto server = qon::TryGetInterface<IExternalServerRequest>(m_locator);
    if (!qon::TraceFailedCheck(m_tracer.Get(), kSource, 60,
                               "qon::GetInterface(GetServiceLocator(), "
                               "externalServerRequest.Ref()) == qon::sOk",
                               static_cast<bool>(server))) {
      return qon::sFalse;
    }
    poked = server->PokeServerRequest(PokeReason::kContentRequested);
    lock.lock();
  }
  // The update that was started may have ended by now.
  const bool isStarted = poked == qon::sOk && m_updates == updatesBefore;
  // A plain request waits for whatever update runs. One for updated content waits if the poke gave
  // sOk or eAlreadyDone; after another result it is answered at once, even during an update.
  const bool isAwaited = !onlyUpdated || poked == qon::sOk || poked == qon::eAlreadyDone;
  // If the counter was 3 before the poke and is 4 now, the update is over. Waiting would then last
  // until some later one, so the request is answered now unless another update runs.
  if (isStarted || (m_isUpdating && isAwaited)) {
    m_requests[key].push_back(request);
    lock.unlock();
    QON_TRACE(m_tracer, 700) << "Add: server request already in progress, let's wait for it";
    return qon::sOk;
  }
  // Copied under the lock, because the answer is given without it.
  const result_t lastUpdate = m_lastUpdate;
  lock.unlock();
  QON_TRACE(m_tracer, 700) << "Add: processing request";
  OutsideCallsInProgress calls;
  ProcessRequests(key, {request}, lastUpdate, calls);
  return qon::sOk;
}

void ContentAsyncRequestsHandler::ProcessRequests(const ContentKey& key, const Requests& requests,
                                                  result_t lastUpdate,
                                                  OutsideCallsInProgress& calls) {
  qon::anyptr_t content;
  bool isDefault = false;
  // The content is fetched once for the key, and all its requests share the result.
  const bool isFound = m_content.GetContent(key.type, &key.locale, content, &isDefault) == qon::sOk;
  QON_TRACE(m_tracer, 700) << "ProcessRequest: gotContent=" << isFound
                           << ", number of callbacks: " << requests.size();
  for (const auto& [callback, onlyUpdated] : requests) {
    // A request for updated content also needs a last update that succeeded; a plain one is
    // content with what is stored.
    if (isFound && (!onlyUpdated || qon::QON_SUCCEEDED(lastUpdate))) {
      QON_TRACE(m_tracer, 700) << "ProcessRequest: going to call OnContentReady to "
                               << callback.Address();
      callback.Tell(calls, &IContentRequestCallback::OnContentReady, content, isDefault);
    } else {
      QON_TRACE(m_tracer, 700) << "ProcessRequest: going to call OnContentIsNotAvailable to "
                               << callback.Address();
      // The result tells of the update and not of the search, so it can be sOk although no content
      // was found.
      callback.Tell(calls, &IContentRequestCallback::OnContentIsNotAvailable, lastUpdate);
    }
  }
}

result_t ContentAsyncRequestsHandler::Remove(qon::SerialId type,
                                             const IContentRequestCallback* callback) {
  QON_TRACE(m_tracer, 700) << "Remove request, serid " << qon::Hex(type) << ", callback "
                           << callback;
  Requests ended;  // let go outside the lock
  std::scoped_lock lock(m_lock);
  for (auto& [key, requests] : m_requests) {
    if (key.type != type) continue;
    const auto found = std::find_if(requests.begin(), requests.end(), [&](const Request& request) {
      return request.callback.Address() == callback;
    });
    // Requests are taken under every locale of this type, but one for each key: a callback that
    // waits twice under the same key stays there once. Splicing moves the entry, so no listener is
    // released under the lock.
    if (found != requests.end()) ended.splice(ended.end(), requests, found);
  }
  return ended.empty() ? qon::eNotFound : qon::sOk;
}

void ContentAsyncRequestsHandler::OnContentUpdateStarted() {
  QON_TRACE(m_tracer, 700) << "Waiting for content update";
  std::scoped_lock lock(m_lock);
  m_isUpdating = true;
}

void ContentAsyncRequestsHandler::OnContentSynchronized(result_t result) {
  QON_TRACE(m_tracer, 700) << "Processing requests (content has been updated, result "
                           << qon::Hex(result) << ")";
  std::map<ContentKey, Requests> requests;
  {
    std::scoped_lock lock(m_lock);
    m_isUpdating = false;
    ++m_updates;
    m_lastUpdate = result;
    // The waiting requests leave the map before anyone is called, so a callback can add a new
    // request without disturbing the loop below.
    requests.swap(m_requests);
  }
  OutsideCallsInProgress calls;
  for (const auto& [key, waiting] : requests) ProcessRequests(key, waiting, result, calls);
}

void ContentAsyncRequestsHandler::Shutdown() {
  QON_TRACE(m_tracer, 700) << "Shutdown";
  // Declared before the lock, so it is destroyed after the unlock, and the listeners with it.
  std::map<ContentKey, Requests> ended;
  std::scoped_lock lock(m_lock);
  ended.swap(m_requests);
}

}  // namespace bl::ipm
