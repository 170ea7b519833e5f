// The requests for proxy credentials that wait for an answer. Each is completed once. Callbacks are
// called without a lock, so that they may ask again at once.
#pragma once

#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <vector>

#include "platform/qon/proxy.h"
#include "platform/qon/service_locator.h"
#include "platform/qon/tracer.h"

namespace bl {

class ProxyDispatcherQueue : public std::enable_shared_from_this<ProxyDispatcherQueue> {
 public:
  using EntryId = std::uint32_t;
  struct Entry {
    EntryId id;
    qon::Proxy request;
    qon::objptr_t<qon::IProxyCredentialsCallback> callback;
  };
  using Entries = std::vector<Entry>;

  explicit ProxyDispatcherQueue(qon::IServiceLocator* locator);

  // A canceler, where one is wanted, ends this request alone.
  EntryId PutInQueue(const qon::Proxy& request, qon::IProxyCredentialsCallback* callback,
                     qon::IProxyRequestCanceler** canceler = nullptr);
  Entries Take(const std::function<bool(const Entry&)>& isMeant);
  // The request that has waited longest.
  std::optional<qon::Proxy> FindFirst();

  // What was completed or taken before is not there any more; that is no failure.
  void CompleteSuccess(EntryId id, const qon::ProxyCredentials& credentials);
  void CompleteError(EntryId id, qon::result_t code);
  void CompleteSuccess(const Entries& entries, const qon::ProxyCredentials& credentials);
  void CompleteError(const Entries& entries, qon::result_t code);

 private:
  template <class Call>
  void CallBack(const Entries& entries, const char* failure, Call call);

  const qon::objptr_t<qon::ITracer> m_tracer;
  std::mutex m_lock;  // guards the members below
  Entries m_entries;
  EntryId m_lastId = 0;
};

}  // namespace bl
